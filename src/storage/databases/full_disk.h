#pragma once

#include "base/result.h"

namespace vembra::storage {

// Whether a write failed because the disk takes no more. Reading goes on, and so does all that needs no writing.
inline bool takes_no_more(ErrorCode code)
{
    return code == ErrorCode::Full || code == ErrorCode::ReadOnly;
}

} // namespace vembra::storage
