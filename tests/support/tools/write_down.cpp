// Writes down who says what: write-down [MICROPHONE.wav [OUTPUT.wav]], or without files what this machine hears until
// the standard input ends.
#include "base/log.h"
#include "speech/pipeline.h"
#include "support/sound.h"

#include <iostream>

using namespace vembra;

int main(int count, char** arguments)
{
    log::start("warn");
    speech::PipelineOptions options;
    options.on_utterance = [](speech::LabeledUtterance const& said) {
        std::cout << fmt::format("{:7.2f} {:7.2f}  {}: {}\n", double(said.start_ms) / 1000, double(said.end_ms) / 1000,
            said.speaker_label, said.text)
                  << std::flush;
    };
    options.on_trouble = [](std::string const& trouble) { std::cerr << "[" << trouble << "]\n"; };
    if (count > 1)
        options.open_sound = test::recorded(
            {{test::read_sound(arguments[1]), count > 2 ? test::read_sound(arguments[2]) : platform::Samples()}});
    auto const pipeline = speech::AsrPipeline::start(std::move(options));
    if (!pipeline) {
        std::cerr << pipeline.error().message << "\n";
        return 1;
    }
    if (count == 1)
        std::cin.ignore(std::numeric_limits<std::streamsize>::max());
    (*pipeline)->stop();
}
