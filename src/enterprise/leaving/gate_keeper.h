#pragma once

namespace vembra::enterprise {

// Whoever asks an organisation whether its vaults may be opened also takes over those that the answer brings: while
// this lives, its thread passes the gate that keeps all others waiting.
class GateKeeper {
public:
    GateKeeper();
    ~GateKeeper();
    GateKeeper(GateKeeper const&) = delete;
    GateKeeper& operator=(GateKeeper const&) = delete;

    static bool is_here();
};

} // namespace vembra::enterprise
