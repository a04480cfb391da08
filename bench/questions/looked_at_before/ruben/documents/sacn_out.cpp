// Sends the channels as sACN (ANSI E1.31), one packet per universe.
#include "sacn_out.h"
#include <arpa/inet.h>
#include <cstring>

namespace wick {

constexpr uint16_t kPort = 5568;
constexpr uint8_t kPriority = 120;  // the standard's default is 100; the house lights use that

void SacnOut::send(int universe, const uint8_t* levels) {
    sockaddr_in to{};
    to.sin_family = AF_INET;
    to.sin_port = htons(kPort);
    // 239.255.x.y, where x.y is the universe
    to.sin_addr.s_addr = htonl(0xEFFF0000u | static_cast<uint32_t>(universe));

    packet_[108] = kPriority;
    packet_[111] = sequence_[universe]++;
    packet_[113] = static_cast<uint8_t>(universe >> 8);
    packet_[114] = static_cast<uint8_t>(universe & 0xFF);
    std::memcpy(&packet_[126], levels, 512);

    // An unchanged universe is sent once a second, so that receivers don't think we died.
    if (!changed(universe, levels) && age(universe) < std::chrono::seconds(1)) return;
    sendto(socket_, packet_.data(), packet_.size(), 0, reinterpret_cast<sockaddr*>(&to), sizeof to);
}

}  // namespace wick
