// Tells which pages of a list would be kept otherwise than the list says. Each line is an object with the members
// "address", "title", "text" and "keep":
//
//     judge-pages PAGES.jsonl
#include "net/json_request.h"
#include "rules/confidential.h"

#include <fmt/format.h>
#include <fstream>

using namespace vembra;

int main(int count, char** arguments)
{
    int all_wrong = 0;
    for (int i = 1; i < count; ++i) {
        std::ifstream file(arguments[i]);
        int pages[2] {}; // that must not be kept, and the others
        int wrong[2] {};
        for (std::string line; std::getline(file, line);) {
            net::Json const page = net::parse_json(line);
            std::string const address = net::text_at(page, "/address");
            std::string const title = net::text_at(page, "/title");
            bool const must_keep = page.at("keep");
            bool const is_kept = !rules::is_confidential_page(address, title, net::text_at(page, "/text"));
            ++pages[must_keep];
            if (is_kept == must_keep)
                continue;
            ++wrong[must_keep];
            fmt::print("{} {} {}\n", must_keep ? "left out" : "KEPT    ", address, title);
        }
        fmt::print("{}: kept {} of {} that must not be, left out {} of {} others\n", arguments[i], wrong[0], pages[0],
            wrong[1], pages[1]);
        all_wrong += wrong[0] + wrong[1] + (pages[0] + pages[1] == 0);
    }
    return all_wrong > 0;
}
