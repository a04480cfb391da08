#include "records/embedding_target_kind.h"

#include "base/text.h"

#include <array>

namespace vembra::records {

namespace {

struct Kind {
    std::string_view name;
    std::string_view also_read;
};

constexpr std::array<Kind, 5> KINDS = {{
    {"focusBlock", "focus_block"},
    {"session", "session"},
    {"documentChunk", "document_chunk"},
    {"decision", "Decision"},
    {"meeting", "Meeting"},
}};

} // namespace

std::string_view name_of(EmbeddingTargetKind kind)
{
    return KINDS[size_t(kind)].name;
}

EmbeddingTargetKind parse_embedding_target_kind(std::string_view text)
{
    std::string_view const word = text::trim(text);
    for (size_t i = 0; i < KINDS.size(); ++i) {
        if (word == KINDS[i].name || word == KINDS[i].also_read)
            return EmbeddingTargetKind(i);
    }
    return EmbeddingTargetKind::Session;
}

} // namespace vembra::records
