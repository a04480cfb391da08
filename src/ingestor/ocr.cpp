#include "ingestor/ocr.h"

#include "base/lists.h"
#include "base/text.h"
#include "base/work_pool.h"
#include "formats/image_size.h"
#include "platform/child_process.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <fmt/format.h>
#include <unicode/locid.h>

namespace vembra::ingestor {

using platform::ChildCommand;
using platform::ChildInput;
using platform::ChildResult;
using platform::run_child;
using namespace std::chrono_literals;

static constexpr size_t MEMORY_LIMIT = size_t(2) << 30;

// The user's language and English, as far as they are installed: "deu+eng".
static Result<std::string> recognition_languages()
{
    ChildResult const listed = TRY(run_child({.arguments = {"tesseract", "--list-langs"}}));
    std::vector<std::string_view> const installed = text::lines(listed.output);
    std::string languages;
    for (std::string const& wanted : {std::string(icu::Locale::getDefault().getISO3Language()), std::string("eng")}) {
        if (is_one_of(wanted, installed) && !text::contains(languages, wanted))
            languages += (languages.empty() ? "" : "+") + wanted;
    }
    if (languages.empty())
        return fail(ErrorCode::NotFound, "no language is installed for tesseract");
    return languages;
}

bool can_recognize_text()
{
    return recognition_languages().has_value();
}

static Result<std::string> recognize(ChildInput const& image, std::string const& languages)
{
    ChildResult result = TRY(run_child({.arguments = {"tesseract", "stdin", "stdout", "-l", languages},
        .input = &image,
        .time_limit = 30s,
        .memory_limit = MEMORY_LIMIT,
        .in_background = true,
        // One thread for each picture is faster in all than several for one.
        .environment = {"OMP_THREAD_LIMIT=1"}}));
    if (result.exit_code != 0)
        return fail(ErrorCode::Unreadable, text::collapse_white_space(result.errors));
    return std::move(result.output);
}

// Tesseract takes anything else for a list of files, and reads those.
static bool is_image(ByteView image)
{
    using namespace std::string_view_literals;
    constexpr std::string_view BEGINNINGS[] = {"\x89PNG\r\n\x1a\n"sv, "\xFF\xD8"sv, "GIF87a"sv, "GIF89a"sv, "BM"sv,
        "II*\0"sv, "MM\0*"sv, "P1"sv, "P2"sv, "P3"sv, "P4"sv, "P5"sv, "P6"sv};
    std::string_view const bytes = text_of(image);
    return text::starts_with_any(bytes, BEGINNINGS)
        || (bytes.starts_with("RIFF") && bytes.size() > 12 && bytes.substr(8, 4) == "WEBP");
}

Result<std::string> recognize_image_text(ByteView image)
{
    constexpr uint32_t LARGEST_SIDE = 10'000;
    if (image.empty())
        return std::string();
    if (auto const size = formats::read_image_size(image)) {
        if (std::min(size->width, size->height) == 0 || std::max(size->width, size->height) > LARGEST_SIDE)
            return std::string();
    }
    Result<std::string> const languages = recognition_languages();
    if (!languages)
        return fail(languages.error().prefixed("WinRT OcrEngine unavailable: "));
    if (!is_image(image))
        return fail(ErrorCode::Unreadable, "Invalid or unsupported raster image stream: it is no picture");
    Result<std::string> const text = recognize(TRY(ChildInput::from(image)), *languages);
    if (!text && text.error().code == ErrorCode::Unreadable)
        return fail(text.error().prefixed("Invalid or unsupported raster image stream: "));
    if (!text)
        return fail(text.error().prefixed("WinRT RecognizeAsync failed: "));
    std::vector<std::string_view> lines;
    for (std::string_view line : text::lines(*text)) {
        if (line = text::trim(line); !line.empty())
            lines.push_back(line);
    }
    return text::join(lines, "\n");
}

static Result<std::string> recognize_page(
    ChildInput const& file, ScannedPage const& scanned, std::string const& languages)
{
    // The resolution holds for a page that is shown lying on its side, too.
    double const pixels = std::clamp(2 * scanned.width, 1200.0, 2400.0);
    std::string const resolution = fmt::format("{:.2f}", 72 * pixels / scanned.width);
    std::string const page = std::to_string(scanned.number);
    ChildResult const image =
        TRY(run_child({.arguments = {"pdftoppm", "-f", page, "-l", page, "-gray", "-r", resolution, "/dev/stdin"},
            .input = &file,
            .time_limit = 15s,
            .memory_limit = MEMORY_LIMIT,
            .in_background = true}));
    if (image.output.empty())
        return std::string();
    return recognize(TRY(ChildInput::from(bytes_of(image.output))), languages);
}

Result<RecognizedPages> recognize_pdf_pages(ByteView file, std::span<ScannedPage const> pages)
{
    constexpr size_t MOST_PAGES = 25;
    constexpr auto BUDGET = 15s;
    auto const start = std::chrono::steady_clock::now();
    std::string const languages = TRY(recognition_languages());
    ChildInput const input = TRY(ChildInput::from(file));

    std::vector<std::string> texts(std::min(pages.size(), MOST_PAGES));
    std::atomic<size_t> next = 0;
    std::atomic<size_t> looked_at = 0;
    auto work = [&] {
        for (size_t i = next++; i < texts.size() && std::chrono::steady_clock::now() - start < BUDGET; i = next++) {
            Result<std::string> text = recognize_page(input, pages[i], languages);
            if (!text && text.error().code == ErrorCode::NotFound)
                break;
            texts[i] = std::move(text).value_or("");
            ++looked_at;
        }
    };
    // Half of the machine stays for its user.
    size_t const helpers = std::min<size_t>(std::thread::hardware_concurrency() / 2, texts.size());
    std::vector<std::future<void>> others;
    for (size_t i = 1; i < helpers; ++i)
        others.push_back(WorkPool::shared().run(work));
    work();
    for (std::future<void>& other : others)
        other.wait();

    if (looked_at == 0 && !texts.empty())
        return fail(ErrorCode::NotFound, "pdftoppm is missing");
    RecognizedPages result {.looked_at = looked_at};
    for (size_t i = 0; i < texts.size(); ++i) {
        if (!text::trim(texts[i]).empty())
            result.pages.push_back({pages[i].number, std::move(texts[i])});
    }
    return result;
}

} // namespace vembra::ingestor
