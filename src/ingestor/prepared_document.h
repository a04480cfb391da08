#pragma once

#include "base/text.h"
#include "crypto/hash.h"
#include "ingestor/document_file.h"
#include "ingestor/document_title.h"
#include "ingestor/extract_by_kind.h"
#include "ingestor/extractors/mail/mailbox.h"
#include "ingestor/ingestor.h"
#include "ingestor/passages.h"
#include "ingestor/sections.h"
#include "records/activity.h"
#include "rules/personal_data.h"

namespace vembra::ingestor {

// What one call knows about its document.
struct Ingestor::Document {
    IngestRequest const& request;
    std::string path; // as text
    DocumentFile file;
    records::DocumentSourceKind kind = records::DocumentSourceKind::PlainText;
    std::string reader;
    bool is_mailbox = false;
    bool strict = false; // the vault's rule for personal data
    // Its title is shown wherever its text is, so the same is left out of it.
    std::string title(std::vector<std::string> const& own_titles = {}) const
    {
        std::string const title = document_title(readable_path(path), own_titles, request.window_title);
        return is_health_record() ? rules::redact_secrets_and_phi(title, strict)
                                  : rules::redact_own_text(title, strict);
    }

    bool is_health_record() const
    {
        using enum records::DocumentSourceKind;
        return kind == ClinicalRecord || kind == MedicalImagingMeta || kind == EdiTransaction;
    }

    // A mailbox grows and stays the same document: its old messages keep their passages.
    std::string artifact_id() const
    {
        return document_id(is_mailbox ? crypto::blake3_hex(bytes_of("mailbox " + path)) : file.blake3);
    }

    Extraction read() const
    {
        if (!is_mailbox || !file.is_large())
            return extract_by_kind(kind, file.content, path, strict);
        ExtractedDocument result = TRY(extractors::mailbox::extract_mailbox_file(request.path));
        cut_long_sections(result.sections);
        return result;
    }
};

// A document that is read and waits to be stored.
struct Ingestor::Prepared {
    Document document;
    storage::DocumentArtifact artifact = {};
    Passages passages = {};
    std::optional<records::WorkAction> edit = {};
    bool has_earlier_text = false;
    bool is_unchanged = false;
    bool has_text = false;
    bool counts_in_any_case = false; // even if its file has changed since
};

struct Ingestor::Stored {
    storage::DocumentArtifact artifact;
    std::vector<Displaced> displaced;
    bool is_new = false;
};

// A document whose place another one has now.
struct Ingestor::Displaced {
    std::string artifact_id;
    std::string successor_id;
};

// The same once its file was looked for.
struct Ingestor::Left {
    storage::DocumentArtifact artifact;
    std::string successor_id;
    std::vector<std::string> lost_places;
    std::optional<std::filesystem::path> found; // where it lies now
};

} // namespace vembra::ingestor
