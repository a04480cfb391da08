#include "enterprise/device/sealing.h"

#include "support/software_tpm.h"
#include "support/temporary_home.h"

#include <gtest/gtest.h>

using namespace vembra;
using namespace vembra::enterprise;

TEST(Sealing, uses_the_machines_chip_and_software_without_one)
{
    test::TemporaryHome const home;
    test::SoftwareTpm const chip;
    auto const tpm = chip.tpm();
    auto const protector = platform::user_secret_protector();
    for (auto const& used : {std::shared_ptr<platform::Tpm>(), tpm}) {
        Sealing const sealing(used.get(), *protector);
        for (std::string_view const secret : {"", "the key of an organisation"}) {
            SealedSecret const sealed = sealing.seal_secret(bytes_of(secret)).value();
            EXPECT_EQ(sealed.hardware_backed(), used != nullptr);
            EXPECT_EQ(sealed.tpm_ek_fingerprint.has_value(), used != nullptr);
            EXPECT_EQ(text_of(sealing.unseal_secret(sealed.attestation_kind, sealed.sealed_bytes)->view()), secret);
            EXPECT_NE(sealing.seal_secret(bytes_of(secret))->sealed_bytes, sealed.sealed_bytes);
            for (size_t const at : {size_t(60), sealed.sealed_bytes.size() - 1}) {
                Bytes altered = sealed.sealed_bytes;
                altered[std::min(at, altered.size() - 1)] ^= 1;
                EXPECT_FALSE(sealing.unseal_secret(sealed.attestation_kind, altered));
            }
        }
    }
    if (!tpm)
        GTEST_SKIP() << "there is no swtpm";

    // Without the chip its secrets are closed for now, and never taken for lost.
    Sealing const with(tpm.get(), *protector), without(nullptr, *protector);
    Bytes const sealed = with.seal_secret(bytes_of("key"))->sealed_bytes;
    EXPECT_EQ(without.unseal_secret(SEALED_BY_TPM, sealed).error().code, ErrorCode::Locked);
    EXPECT_EQ(with.unseal_secret(SEALED_BY_TPM, Bytes(19)).error().message, "Invalid TPM sealed blob");
    EXPECT_EQ(with.unseal_secret(SEALED_BY_TPM, Bytes(24, 1)).error().message, "Truncated TPM sealed blob");
}
