#include "records/auth_account.h"

namespace vembra::records {

RecordTable const& AuthAccount::record()
{
    using A = AuthAccount;
    static RecordTable const table("AuthAccount", "auth_accounts",
        {
            field(&A::account_id, "account_id"),
            field(&A::provider, "provider").on_update(Update::Keep),
            field(&A::email, "email"),
            field(&A::display_name, "display_name"),
            field(&A::avatar_url, "avatar_url"),
            field(&A::tenant_id, "tenant_id"),
            field(&A::vault_id, "vault_id"),
            field(&A::token_expires_at_ms, "token_expires_at_ms"),
            field(&A::created_at_ms, "created_at_ms").on_update(Update::Keep),
            field(&A::last_login_at_ms, "last_login_at_ms"),
        });
    return table;
}

} // namespace vembra::records
