#pragma once

#include "base/hex.h"
#include "ingestor/extraction.h"

namespace vembra::ingestor::extractors::healthcare {

// What a medical picture says of its study; the picture itself isn't read. What tells who the patient is, and who
// treated them, can be hidden.
Extraction read_dicom_header(ByteView, bool hides_persons);

} // namespace vembra::ingestor::extractors::healthcare
