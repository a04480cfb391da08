#pragma once

#include "base/hex.h"
#include "base/result.h"

namespace vembra::updater {

constexpr uint64_t MOST_UPDATE_BYTES = 256 * 1024 * 1024; // of a program, and of a patch once it is unpacked

// The newer program out of this one and a compressed patch in the form "zstd-bsdiff-v1": the beginning of this one,
// then bytes of the patch, then another piece of this one.
Result<Bytes> apply_delta(ByteView program, ByteView patch);

} // namespace vembra::updater
