#pragma once

#include "base/result.h"

// Rows that were stored and shouldn't have been. Each start of a program looks for them, by indexes that hold nothing
// else.
namespace vembra::storage {

class Connection;
class Storage;

// The program's own windows, dialogs and system files taken for documents, and names that stand where no project does.
Result<void> purge_noisy_telemetry_and_assets(Storage&);

// Gives the number of documents that told a wrong number of passages.
Result<int64_t> reconcile_artifact_chunk_counts(Connection&);

Result<void> encrypt_plaintext_project_metadata(Storage&);

} // namespace vembra::storage
