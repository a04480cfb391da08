#pragma once

#include "base/hex.h"
#include "ingestor/extraction.h"

namespace vembra::ingestor::extractors::healthcare {

// What hospitals and practices write of a patient: messages of lines (HL7 v2), resources in JSON (FHIR) and documents
// in XML (C-CDA).
ExtractedDocument extract_clinical_document(ByteView);

} // namespace vembra::ingestor::extractors::healthcare
