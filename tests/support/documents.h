#pragma once

#include "records/documents.h"

#include <fmt/format.h>

// Small documents and passages for whoever needs some in a store.
namespace vembra::test {

inline records::DocumentArtifact artifact(std::string id, std::string title = "Notes")
{
    return {.artifact_id = std::move(id),
        .vault_id = "personal",
        .title = std::move(title),
        .file_path_or_url = "/home/ann/notes.txt",
        .content_blake3 = "00",
        .first_seen_ms = 1000,
        .last_accessed_ms = 1000,
        .hlc_timestamp = "h1",
        .origin_device_id = "dev_1"};
}

inline records::DocumentChunkV2 chunk(std::string const& artifact_id, uint32_t index, std::string text)
{
    return {.chunk_id = fmt::format("{}#{}", artifact_id, index),
        .artifact_id = artifact_id,
        .vault_id = "personal",
        .chunk_index = index,
        .raw_text = text,
        .contextual_text = std::move(text),
        .created_at_ms = 1000,
        .hlc_timestamp = "h1"};
}

} // namespace vembra::test
