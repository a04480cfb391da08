// What storing a folder costs, step by step, beside a plain desktop indexer that neither encrypts nor redacts
// (recollindex). The texts are those that the machine's own packages brought, the PDF files those of a Debian package.
#include "commands/registry.h"
#include "daemon/runtime/runtime_state.h"
#include "ingestor/document_file.h"
#include "ingestor/extract_by_kind.h"
#include "ingestor/format_detector.h"
#include "ingestor/ingestor.h"
#include "ingestor/passages.h"
#include "places.h"
#include "support/events.h"
#include "support/program.h"
#include "support/temporary_storage.h"

#include <algorithm>
#include <benchmark/benchmark.h>
#include <cstdlib>
#include <fstream>
#include <sys/resource.h>

using namespace vembra;
namespace fs = std::filesystem;

namespace {
// Copies of about `most` files with one of the extensions, evenly taken from all below the folders.
class Corpus {
public:
    Corpus(std::vector<fs::path> const& folders, std::string_view extensions, size_t most)
    {
        std::vector<fs::path> found;
        for (fs::path const& folder : folders) {
            std::error_code error;
            for (auto const& entry :
                fs::recursive_directory_iterator(folder, fs::directory_options::skip_permission_denied, error)) {
                std::string const extension = entry.path().extension().string() + " ";
                if (entry.is_regular_file(error) && !entry.is_symlink() && extension.size() > 1
                    && extensions.find(extension) != extensions.npos)
                    found.push_back(entry.path());
            }
        }
        std::sort(found.begin(), found.end());
        std::string name = (fs::temp_directory_path() / "vembra-bench-XXXXXX").string();
        m_folder = mkdtemp(name.data());
        size_t const count = std::min(most, found.size());
        for (size_t i = 0; i < count; ++i) {
            fs::path const& from = found[i * found.size() / count];
            m_files.push_back(m_folder / (std::to_string(i) + "-" + from.filename().string()));
            fs::copy_file(from, m_files.back());
        }
    }
    ~Corpus() { fs::remove_all(m_folder); }

    fs::path const& folder() const { return m_folder; }
    std::vector<fs::path> const& files() const { return m_files; }

private:
    fs::path m_folder;
    std::vector<fs::path> m_files;
};

Corpus const& text_files()
{
    static Corpus const corpus({"/usr/include", "/usr/share/doc", "/usr/lib/python3"},
        ".txt .md .html .rst .c .h .cpp .hpp .py .js .css .xml .json .sh .pl ", 2000);
    return corpus;
}

Corpus const& pdf_files()
{
    static std::string const folder = VEMBRA_BIN_DIR "/../pdf-files";
    static std::string const fetched =
        test::output_of(VEMBRA_SOURCE_DIR "/bench/unpack texlive-humanities-doc " + folder);
    static Corpus const corpus({folder}, ".pdf ", 100);
    return corpus;
}

double cpu_seconds()
{
    double seconds = 0;
    for (int const who : {RUSAGE_SELF, RUSAGE_CHILDREN}) {
        rusage usage {};
        getrusage(who, &usage);
        for (timeval const& time : {usage.ru_utime, usage.ru_stime})
            seconds += double(time.tv_sec) + double(time.tv_usec) / 1e6;
    }
    return seconds;
}

// One run over a whole corpus; "cpu" counts all threads and child processes.
template <typename Work> void measure(benchmark::State& state, Corpus const& corpus, Work&& work)
{
    double const before = cpu_seconds();
    for (auto _ : state)
        work();
    state.counters["cpu"] = cpu_seconds() - before;
    state.counters["files"] = double(corpus.files().size());
}

ingestor::Sections extract(ingestor::DocumentFile const& file, std::string const& path)
{
    auto const kind = ingestor::format_detector::kind_of_document(file.content, path);
    return ingestor::extract_by_kind(kind, file.content, path, false).value_or(ingestor::Sections()).sections;
}

void read_and_hash(benchmark::State& state, Corpus const& (*corpus)())
{
    measure(state, corpus(), [&] {
        for (fs::path const& file : corpus().files())
            benchmark::DoNotOptimize(ingestor::read_document_file(file, file.native()));
    });
}

void extract_text(benchmark::State& state, Corpus const& (*corpus)())
{
    measure(state, corpus(), [&] {
        for (fs::path const& file : corpus().files())
            benchmark::DoNotOptimize(extract(ingestor::read_document_file(file, file.native()).value(), file));
    });
}

void make_passages(benchmark::State& state, Corpus const& (*corpus)())
{
    measure(state, corpus(), [&] {
        for (fs::path const& file : corpus().files()) {
            auto const sections = extract(ingestor::read_document_file(file, file.native()).value(), file);
            benchmark::DoNotOptimize(
                ingestor::make_passages(sections, {.artifact_id = "doc", .title = "Title", .source = file}));
        }
    });
}

void store_all(ingestor::Ingestor& ingestor, Corpus const& corpus)
{
    for (fs::path const& file : corpus.files())
        (void)ingestor.ingest_document({.path = file, .now_ms = 1});
}

void store(benchmark::State& state, Corpus const& (*corpus)())
{
    test::TemporaryStorage storage;
    ingestor::Ingestor ingestor(storage.shared(), "dev_bench");
    measure(state, corpus(), [&] { store_all(ingestor, corpus()); });
}

void store_together(benchmark::State& state, Corpus const& (*corpus)())
{
    test::TemporaryStorage storage;
    ingestor::Ingestor ingestor(storage.shared(), "dev_bench");
    std::vector<ingestor::IngestRequest> requests;
    for (fs::path const& file : corpus().files())
        requests.push_back({.path = file, .now_ms = 1});
    measure(state, corpus(), [&] { ingestor.ingest_documents(requests, [](auto&, auto&) {}); });
}

// As the user interface does it, from a repository whose files have just been staged.
void store_by_command(benchmark::State& state, Corpus const& (*corpus)())
{
    test::NoEvents events;
    test::TemporaryHome home;
    std::string const git = "git -C " + corpus().folder().string();
    if (std::system((git + " init -q && " + git + " add .").c_str()) != 0)
        state.SkipWithError("git is missing or failed");
    auto const daemon = daemon::DaemonRuntimeState::open({.database = home.path() / "data" / "vembra.db"}).value();
    measure(state, corpus(), [&] {
        for (fs::path const& file : corpus().files()) {
            std::string arguments;
            json::Writer writer(arguments);
            writer.begin_object();
            writer.member("filePath", file.string());
            writer.end_object();
            (void)commands::registry().call({*daemon, events}, "ingest_document_path", arguments);
        }
    });
    fs::remove_all(corpus().folder() / ".git");
}

void store_unchanged(benchmark::State& state, Corpus const& (*corpus)())
{
    test::TemporaryStorage storage;
    ingestor::Ingestor ingestor(storage.shared(), "dev_bench");
    store_all(ingestor, corpus());
    measure(state, corpus(), [&] { store_all(ingestor, corpus()); });
}

// Every file has been edited since it was stored.
void store_changed(benchmark::State& state, Corpus const& (*corpus)())
{
    test::TemporaryStorage storage;
    ingestor::Ingestor ingestor(storage.shared(), "dev_bench");
    store_all(ingestor, corpus());
    for (fs::path const& file : corpus().files())
        std::ofstream(file, std::ios::app) << "\nOne more line\n";
    measure(state, corpus(), [&] { store_all(ingestor, corpus()); });
}

void recollindex(benchmark::State& state, Corpus const& (*corpus)())
{
    test::TemporaryHome home;
    fs::path const folder = home.path() / "recoll";
    fs::create_directory(folder);
    std::ofstream(folder / "recoll.conf")
        << "topdirs = " << corpus().folder().native() << "\nloglevel = 1\nnoaspell = 1\n";
    std::string const command = "recollindex -z -c " + folder.string() + " >/dev/null 2>&1";
    bool worked = true;
    measure(state, corpus(), [&] { worked = std::system(command.c_str()) == 0; });
    if (!worked)
        state.SkipWithError("recollindex is missing or failed");
}
} // namespace

#define MEASURE(step, corpus)                                                                                          \
    BENCHMARK_CAPTURE(step, corpus, corpus)->Iterations(1)->Unit(benchmark::kSecond)->UseRealTime()
MEASURE(read_and_hash, text_files);
MEASURE(extract_text, text_files);
MEASURE(make_passages, text_files);
MEASURE(store, text_files);
MEASURE(store_together, text_files);
MEASURE(store_by_command, text_files);
MEASURE(store_unchanged, text_files);
MEASURE(store_changed, text_files);
MEASURE(recollindex, text_files);
MEASURE(extract_text, pdf_files);
MEASURE(make_passages, pdf_files);
MEASURE(store, pdf_files);
MEASURE(store_together, pdf_files);
MEASURE(recollindex, pdf_files);
BENCHMARK_MAIN();
