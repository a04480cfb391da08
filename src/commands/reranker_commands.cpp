#include "base/text.h"
#include "commands/registry.h"
#include "commands/search_commands.h"
#include "net/endpoints.h"
#include "net/http_client.h"
#include "vector/cross_encoder.h"
#include "vector/local_embedding_engine.h"

#include <fmt/format.h>

namespace vembra::commands {

namespace {
// By file. The hub names the digests with the files, so none are known before.
struct KnownDigests {
    static records::RecordTable const& record()
    {
        static records::RecordTable const table("KnownDigests", "", {});
        return table;
    }
};

struct RerankerCatalogEntry {
    std::string model_id;
    std::string display_name;
    std::string dir_name;
    uint64_t size_bytes;
    std::string onnx_url;
    std::optional<std::string> onnx_sha256; // the hub names it with the file
    std::string tokenizer_base_url;
    KnownDigests metadata_sha256;
    std::string description;
    bool is_installed;

    static records::RecordTable const& record()
    {
        using records::field;
        using E = RerankerCatalogEntry;
        static records::RecordTable const table("RerankerCatalogEntry", "",
            {
                field(&E::model_id, "model_id"),
                field(&E::display_name, "display_name"),
                field(&E::dir_name, "dir_name"),
                field(&E::size_bytes, "size_bytes"),
                field(&E::onnx_url, "onnx_url"),
                field(&E::onnx_sha256, "onnx_sha256"),
                field(&E::tokenizer_base_url, "tokenizer_base_url"),
                field(&E::metadata_sha256, "metadata_sha256"),
                field(&E::description, "description"),
                field(&E::is_installed, "is_installed"),
            });
        return table;
    }
};

std::filesystem::path models_folder()
{
    return vector::EmbeddingOptions::from_environment().models_folder;
}

Result<std::vector<RerankerCatalogEntry>> get_reranker_status(Context const&)
{
    std::vector<RerankerCatalogEntry> entries;
    for (vector::RerankerModel const& model : vector::reranker_models()) {
        std::string const files = fmt::format("{}/{}/resolve/main", net::Endpoints().model_hub, model.hub.repository);
        entries.push_back({.model_id = model.hub.name,
            .display_name = std::string(model.display_name),
            .dir_name = model.hub.name,
            .size_bytes = model.size_bytes,
            .onnx_url = files + "/" + model.hub.onnx_file,
            .onnx_sha256 = {},
            .tokenizer_base_url = files,
            .metadata_sha256 = {},
            .description = std::string(model.description),
            .is_installed = vector::is_installed(models_folder() / model.hub.name)});
    }
    return entries;
}

Result<std::string> provision_reranker_model(Context const& context, std::string model_id)
{
    for (vector::RerankerModel const& model : vector::reranker_models()) {
        if (model.hub.name != model_id)
            continue;
        TRY(vector::install_model(
            *net::make_http_client(), net::Endpoints().model_hub, model.hub, models_folder(), context.stop));
        return fmt::format("{} is installed", model.display_name);
    }
    return fail(ErrorCode::NotFound, "Unknown reranker model_id: " + model_id);
}
} // namespace

void add_reranker_commands(CommandRegistry& commands)
{
    commands.add("get_reranker_status", "Reranker status", {}, get_reranker_status);
    commands.add("provision_reranker_model", "Reranker download", {"modelId"}, provision_reranker_model);
}

} // namespace vembra::commands
