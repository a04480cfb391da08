#include "llm/local/model_catalogue.h"

#include "base/text.h"
#include "crypto/signature.h"
#include "net/account_portal.h"
#include "net/http_client.h"
#include "net/url.h"
#include "platform/environment.h"
#include "records/record.h"
#include "storage/program/settings.h"

#include <algorithm>
#include <cstdlib>
#include <fmt/format.h>

namespace vembra::llm {

static constexpr std::string_view SETTING = "synced_model_catalog_v1_json";

records::RecordTable const& SyncedModelCatalogEntry::record()
{
    using E = SyncedModelCatalogEntry;
    using records::field;
    static records::RecordTable const table("SyncedModelCatalogEntry", "",
        {
            field(&E::model_id, "model_id"),
            field(&E::kind, "kind"),
            field(&E::filename, "filename"),
            field(&E::download_url, "download_url"),
            field(&E::sha256_hex, "sha256_hex"),
            field(&E::bytes, "bytes"),
            field(&E::min_ram_gb, "min_ram_gb"),
            field(&E::active, "active"),
        });
    return table;
}

records::RecordTable const& SignedModelCatalogResponse::record()
{
    using R = SignedModelCatalogResponse;
    using records::field;
    static records::RecordTable const table("SignedModelCatalogResponse", "",
        {
            field(&R::v, "v"),
            field(&R::issued_at, "issued_at").as("issued_at"),
            field(&R::models, "models"),
            field(&R::signature_hex, "signature_hex").as("signature_hex"),
        });
    return table;
}

std::optional<SyncedModelCatalogEntry> ModelCatalogue::find(std::string_view model_id) const
{
    std::lock_guard const lock(m_mutex);
    auto const found = m_entries.find(model_id);
    return found == m_entries.end() ? std::nullopt : std::optional(found->second);
}

uint64_t ModelCatalogue::install(Entries entries)
{
    std::lock_guard const lock(m_mutex);
    m_entries = std::move(entries);
    return m_entries.size();
}

// What the signature covers: members and models in the order of their names, whatever the order they came in.
static std::string signed_text(SignedModelCatalogResponse const& catalogue)
{
    std::vector<SyncedModelCatalogEntry const*> models;
    for (SyncedModelCatalogEntry const& model : catalogue.models)
        models.push_back(&model);
    std::ranges::stable_sort(
        models, {}, [](auto* model) -> auto& { return model->model_id; });

    std::string result;
    json::Writer writer(result);
    writer.begin_object();
    writer.member("issued_at", catalogue.issued_at);
    writer.key("models");
    writer.begin_array();
    for (SyncedModelCatalogEntry const* model : models) {
        writer.begin_object();
        writer.member("active", model->active);
        writer.member("bytes", model->bytes);
        writer.member("downloadUrl", model->download_url);
        writer.member("filename", model->filename);
        writer.member("kind", model->kind);
        writer.member("minRamGb", model->min_ram_gb);
        writer.member("modelId", model->model_id);
        writer.member("sha256Hex", model->sha256_hex);
        writer.end_object();
    }
    writer.end_array();
    writer.member("v", 1);
    writer.end_object();
    return result;
}

bool ModelCatalogue::is_signed(SignedModelCatalogResponse const& catalogue, ByteView signature) const
{
    std::string const text = signed_text(catalogue);
    return std::ranges::any_of(m_trusted_keys, [&](std::string const& key) {
        auto const bytes = hex_decode(key);
        return bytes && crypto::verify_signature(*bytes, bytes_of(text), signature);
    });
}

Result<ModelCatalogue::Entries> ModelCatalogue::verify(
    SignedModelCatalogResponse const& catalogue, net::Endpoints const& endpoints) const
{
    constexpr size_t SIGNATURE_BYTES = 64;
    auto const refuse = [](std::string message) { return fail(ErrorCode::Invalid, std::move(message)); };
    if (catalogue.v != 1)
        return refuse(fmt::format("Unsupported model catalog version {}", catalogue.v));
    if (catalogue.issued_at < 1)
        return refuse(fmt::format("Invalid non-positive catalog issued_at {}", catalogue.issued_at));
    if (!catalogue.signature_hex)
        return refuse("Model catalog signature is required");
    auto const signature = hex_decode(*catalogue.signature_hex);
    if (!signature)
        return refuse("Invalid model catalog signature hex");
    if (signature->size() != SIGNATURE_BYTES)
        return refuse("Invalid Ed25519 signature length");
    if (!is_signed(catalogue, *signature))
        return refuse("Model catalog Ed25519 signature verification failed");

    Entries entries;
    for (SyncedModelCatalogEntry model : catalogue.models) {
        if (!model.active)
            continue;
        auto const digest = hex_decode(model.sha256_hex);
        if (!digest || digest->size() != 32)
            return refuse(fmt::format("Invalid sha256_hex for model '{}'", model.model_id));
        std::string_view const url = text::trim(model.download_url);
        bool const is_allowed =
            std::ranges::any_of(std::array {endpoints.model_hub, endpoints.account_portal, endpoints.maker_releases},
                [&](std::string const& origin) { return !origin.empty() && url.starts_with(origin + "/"); });
        if (!is_allowed)
            return refuse(fmt::format("Non-allowlisted download URL for model '{}'", model.model_id));
        if (model.bytes == 0)
            return refuse(fmt::format("Zero byte size for model '{}'", model.model_id));
        model.sha256_hex = hex_encode(*digest);
        entries.insert_or_assign(model.model_id, std::move(model));
    }
    return entries;
}

Result<uint64_t> ModelCatalogue::refresh(storage::Storage& storage, net::HttpClient& client,
    net::Endpoints const& endpoints, std::optional<std::string> const& base_url)
{
    auto const stored = [&]() -> std::optional<SignedModelCatalogResponse> {
        auto const json = storage::get_setting(storage, SETTING);
        auto read = json && *json ? records::deserialize<SignedModelCatalogResponse>(**json) : fail("");
        return read ? std::optional(std::move(*read)) : std::nullopt;
    };
    if (platform::is_air_gapped()) {
        auto const known = stored();
        auto entries = known ? verify(*known, endpoints) : fail("");
        return entries ? install(std::move(*entries)) : 0;
    }

    std::string const portal =
        base_url ? TRY(net::validate_account_api_base_url(*base_url, endpoints)) : net::account_api_base_url(endpoints);
    if (portal.empty())
        return fail(ErrorCode::NotFound, "This version of Vembra has no model catalog");
    net::HttpResponse const response =
        TRY(client.send({.url = portal + "/api/models/catalog", .time_limit = std::chrono::seconds(10)}));
    if (!response.is_success())
        return fail(ErrorCode::Network, "Model catalog HTTP " + net::status_text(response.status));
    auto const catalogue = TRY(records::deserialize<SignedModelCatalogResponse>(response.body));
    Entries entries = TRY(verify(catalogue, endpoints));
    if (auto const known = stored(); known && catalogue.issued_at < known->issued_at)
        return fail(ErrorCode::Invalid,
            fmt::format(
                "Model catalog rollback rejected: issued_at {} < cached {}", catalogue.issued_at, known->issued_at));
    uint64_t const count = install(std::move(entries));
    (void)storage::set_setting(storage, SETTING, records::serialize(catalogue)); // the next refresh stores it
    return count;
}

} // namespace vembra::llm
