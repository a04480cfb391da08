#include "vector/tokenizer.h"

#include "platform/files.h"
#include "vector/word_pieces.h"

#include <algorithm>
#include <fmt/format.h>
#include <nlohmann/json.hpp>

namespace vembra::vector {

using Json = nlohmann::json;

// Reads tokenizer.json. Json throws on whatever isn't as expected; load() turns that into an error.
class TokenizerFile {
public:
    explicit TokenizerFile(ByteView content)
        : m_json(Json::parse(content.begin(), content.end()))
    {
    }

    Tokenizer tokenizer(size_t most_tokens) const
    {
        Tokenizer result;
        result.m_vocabulary = vocabulary();
        result.m_most_tokens = most_tokens;
        Json const& frame = m_json.at("post_processor");
        if (frame.at("type") == "TemplateProcessing") {
            result.m_single = parts(frame.at("single"), frame.at("special_tokens"));
            result.m_pair = parts(frame.at("pair"), frame.at("special_tokens"));
        } else if (frame.at("type") == "BertProcessing") {
            auto const special = [&](char const* name, int64_t type) {
                return Tokenizer::Part {Tokenizer::Part::Special, {frame.at(name).at(1), type}};
            };
            result.m_single = {special("cls", 0), {Tokenizer::Part::First, {}}, special("sep", 0)};
            result.m_pair = result.m_single;
            result.m_pair.insert(result.m_pair.end(), {{Tokenizer::Part::Second, {0, 1}}, special("sep", 1)});
        } else {
            throw std::runtime_error("unknown post_processor");
        }
        if (auto const padding = m_json.find("padding"); padding != m_json.end() && padding->is_object())
            result.m_padding = padding->at("pad_id");
        return result;
    }

private:
    std::shared_ptr<Vocabulary const> vocabulary() const
    {
        Json const& model = m_json.at("model");
        std::string const type = model.value("type", "WordPiece"); // old files leave it out
        if (type != "WordPiece")
            throw std::runtime_error(fmt::format("unknown model {}", type));
        WordPieces::Ids ids;
        Json const& vocabulary = model.at("vocab");
        ids.reserve(vocabulary.size());
        for (auto const& [piece, id] : vocabulary.items())
            ids.emplace(piece, id.get<int64_t>());
        int64_t const unknown = ids.at(model.at("unk_token").get<std::string>());
        Json const normalizer = m_json.value("normalizer", Json::object());
        return std::make_shared<WordPieces>(std::move(ids), unknown,
            model.value("continuing_subword_prefix", std::string("##")),
            normalizer.is_object() && normalizer.value("lowercase", false));
    }

    static std::vector<Tokenizer::Part> parts(Json const& frame, Json const& special_tokens)
    {
        std::vector<Tokenizer::Part> result;
        for (Json const& part : frame) {
            if (auto const text = part.find("Sequence"); text != part.end()) {
                auto const kind = text->at("id") == "A" ? Tokenizer::Part::First : Tokenizer::Part::Second;
                result.push_back({kind, {0, text->at("type_id")}});
                continue;
            }
            Json const& special = part.at("SpecialToken");
            for (Json const& id : special_tokens.at(special.at("id").get<std::string>()).at("ids"))
                result.push_back({Tokenizer::Part::Special, {id, special.at("type_id")}});
        }
        return result;
    }

    Json m_json;
};

Result<Tokenizer> Tokenizer::load(std::filesystem::path const& path, size_t most_tokens)
{
    std::optional<Bytes> const content = TRY(platform::read_file(path));
    if (!content)
        return fail(ErrorCode::NotFound, fmt::format("{} is missing", path.filename().string()));
    try {
        return TokenizerFile(*content).tokenizer(most_tokens);
    } catch (std::exception const& error) {
        return fail(ErrorCode::Unreadable, fmt::format("{}: {}", path.filename().string(), error.what()));
    }
}

static size_t specials(auto const& frame)
{
    return size_t(std::ranges::count_if(frame, [](auto const& part) { return part.kind == part.Special; }));
}

TokenBatch Tokenizer::encode(std::span<std::string_view const> texts) const
{
    size_t const room = m_most_tokens - std::min(m_most_tokens, specials(m_single));
    std::vector<std::vector<Token>> rows;
    for (std::string_view text : texts)
        rows.push_back(fill(m_single, m_vocabulary->pieces(text, room), {}));
    return batch(rows);
}

TokenBatch Tokenizer::encode_pairs(std::string_view first_text, std::span<std::string_view const> seconds) const
{
    size_t const room = m_most_tokens - std::min(m_most_tokens, specials(m_pair));
    Pieces const whole_first = m_vocabulary->pieces(first_text, room);
    std::vector<std::vector<Token>> rows;
    for (std::string_view text : seconds) {
        Pieces first = whole_first;
        Pieces second = m_vocabulary->pieces(text, room);
        Pieces& shorter = first.size() <= second.size() ? first : second;
        Pieces& longer = first.size() <= second.size() ? second : first;
        shorter.resize(std::min(shorter.size(), room / 2));
        longer.resize(std::min(longer.size(), room - shorter.size()));
        rows.push_back(fill(m_pair, first, second));
    }
    return batch(rows);
}

std::vector<Tokenizer::Token> Tokenizer::fill(std::vector<Part> const& frame, Pieces const& first, Pieces const& second)
{
    std::vector<Token> row;
    for (Part const& part : frame) {
        if (part.kind == Part::Special)
            row.push_back(part.token);
        else
            for (int64_t piece : part.kind == Part::First ? first : second)
                row.push_back({piece, part.token.type});
    }
    return row;
}

TokenBatch Tokenizer::batch(std::vector<std::vector<Token>> const& rows) const
{
    TokenBatch result {.texts = rows.size()};
    for (auto const& row : rows)
        result.length = std::max(result.length, row.size());
    for (auto const& row : rows) {
        for (size_t i = 0; i < result.length; ++i) {
            bool const is_there = i < row.size();
            result.ids.push_back(is_there ? row[i].id : m_padding);
            result.type_ids.push_back(is_there ? row[i].type : 0);
            result.attention_mask.push_back(is_there);
        }
    }
    return result;
}

} // namespace vembra::vector
