#include "storage/databases/schema.h"

namespace vembra::storage {

// Every database file gets every table; those that a file never uses stay empty. Times ending in _ms are milliseconds
// since the Unix epoch, those ending in _unix seconds; columns ending in _hlc and hlc_timestamp hold clock stamps, and
// those ending in _hmac the keyed hash by which a sealed name is found. Stamps have an index in every table, because
// each write begins above the greatest.
char const* const SCHEMA_SCRIPT = R"sql(
CREATE TABLE IF NOT EXISTS schema_migrations (
    version INTEGER PRIMARY KEY,
    applied_at_ms INTEGER NOT NULL,
    description TEXT NOT NULL
);

CREATE TABLE IF NOT EXISTS daemon_kv_settings (
    setting_key TEXT PRIMARY KEY,
    setting_value TEXT NOT NULL,
    updated_at_ms INTEGER NOT NULL
);

CREATE TABLE IF NOT EXISTS vault_profiles (
    vault_id TEXT PRIMARY KEY,
    display_name TEXT NOT NULL,
    vault_kind TEXT NOT NULL DEFAULT 'personal',
    compliance_mode TEXT NOT NULL DEFAULT 'standard',
    retention_days INTEGER NOT NULL DEFAULT 0,
    allow_cloud_llm INTEGER NOT NULL DEFAULT 1,
    sync_provider TEXT NOT NULL DEFAULT 'local',
    key_generation INTEGER NOT NULL DEFAULT 1,
    dek_wrapped_hex TEXT NOT NULL,
    created_at_ms INTEGER NOT NULL,
    updated_at_ms INTEGER NOT NULL
);

CREATE TABLE IF NOT EXISTS projects (
    id TEXT PRIMARY KEY,
    vault_id TEXT NOT NULL DEFAULT 'personal',
    origin_device_id TEXT,
    hlc_timestamp TEXT,
    name TEXT NOT NULL,
    root_path TEXT,
    git_remote TEXT,
    last_branch TEXT,
    color_hex TEXT NOT NULL DEFAULT '#6366F1',
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL DEFAULT 0,
    neural_metadata_json TEXT,
    UNIQUE (vault_id, name)
);

CREATE TABLE IF NOT EXISTS project_intelligence (
    project_id TEXT PRIMARY KEY,
    project_name TEXT NOT NULL,
    vault_id TEXT NOT NULL DEFAULT 'personal',
    domain TEXT NOT NULL,
    primary_objective TEXT NOT NULL,
    executive_summary TEXT NOT NULL,
    active_focus_state TEXT NOT NULL,
    tech_stack_json TEXT NOT NULL DEFAULT '[]',
    components_json TEXT NOT NULL DEFAULT '[]',
    methodologies_json TEXT NOT NULL DEFAULT '[]',
    recent_achievements_json TEXT NOT NULL DEFAULT '[]',
    next_steps_json TEXT NOT NULL DEFAULT '[]',
    suggested_questions_json TEXT NOT NULL DEFAULT '[]',
    raw_metadata_json TEXT NOT NULL DEFAULT '{}',
    updated_at_ms INTEGER NOT NULL,
    hlc_timestamp TEXT NOT NULL DEFAULT '',
    architecture_summary TEXT,
    technologies_json TEXT,
    key_modules_json TEXT,
    UNIQUE (vault_id, project_name)
);

CREATE TABLE IF NOT EXISTS activity_sessions (
    id TEXT PRIMARY KEY,
    vault_id TEXT NOT NULL DEFAULT 'personal',
    origin_device_id TEXT,
    hlc_timestamp TEXT,
    focus_block_id TEXT,
    app_name TEXT NOT NULL,
    executable_path TEXT,
    app_category TEXT NOT NULL,
    window_title TEXT NOT NULL,
    project_id TEXT REFERENCES projects(id) ON DELETE SET NULL,
    project_name TEXT,
    file_path TEXT,
    workspace_path TEXT,
    git_branch TEXT,
    git_commit_hash TEXT,
    staged_commit_message TEXT,
    programming_language TEXT,
    url_domain TEXT,
    browser_url TEXT,
    is_uwp INTEGER NOT NULL DEFAULT 0,
    start_time INTEGER NOT NULL,
    end_time INTEGER NOT NULL,
    duration_seconds INTEGER NOT NULL DEFAULT 0,
    idle_seconds INTEGER NOT NULL DEFAULT 0,
    synced_at INTEGER
);
CREATE INDEX IF NOT EXISTS idx_sessions_time ON activity_sessions (start_time, end_time);
CREATE INDEX IF NOT EXISTS idx_sessions_vault_time ON activity_sessions (vault_id, start_time, end_time);
CREATE INDEX IF NOT EXISTS idx_sessions_vault_end ON activity_sessions (vault_id, end_time);
CREATE INDEX IF NOT EXISTS idx_sessions_time_spent
    ON activity_sessions (vault_id, project_id, project_name, duration_seconds);
CREATE INDEX IF NOT EXISTS idx_sessions_project ON activity_sessions (project_name);
CREATE INDEX IF NOT EXISTS idx_sessions_app ON activity_sessions (app_name);
CREATE INDEX IF NOT EXISTS idx_sessions_git_branch ON activity_sessions (git_branch);
CREATE INDEX IF NOT EXISTS idx_sessions_focus_block ON activity_sessions (focus_block_id);
CREATE INDEX IF NOT EXISTS idx_sessions_hlc ON activity_sessions (hlc_timestamp);

-- Holds its own text, written with the session: BM25 then works while the session's columns are sealed.
CREATE VIRTUAL TABLE IF NOT EXISTS session_fts USING fts5(
    id UNINDEXED, window_title, app_name, app_category, project_name, file_path, workspace_path, git_branch,
    staged_commit_message, programming_language, url_domain, browser_url,
    tokenize="unicode61 remove_diacritics 2 tokenchars '+#'"
);

CREATE TABLE IF NOT EXISTS focus_blocks (
    id TEXT PRIMARY KEY,
    vault_id TEXT NOT NULL DEFAULT 'personal',
    project_name TEXT,
    workspace_path TEXT,
    git_branch TEXT,
    app_category TEXT NOT NULL,
    dominant_app TEXT NOT NULL,
    window_titles_json TEXT NOT NULL DEFAULT '[]',
    touched_files_json TEXT NOT NULL DEFAULT '[]',
    session_ids_json TEXT NOT NULL DEFAULT '[]',
    session_count INTEGER NOT NULL DEFAULT 0,
    micro_switches_absorbed INTEGER NOT NULL DEFAULT 0,
    start_time INTEGER NOT NULL,
    end_time INTEGER NOT NULL,
    duration_seconds INTEGER NOT NULL DEFAULT 0,
    idle_seconds INTEGER NOT NULL DEFAULT 0,
    summary_text TEXT NOT NULL,
    origin_device_id TEXT,
    hlc_timestamp TEXT,
    updated_at_ms INTEGER NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_focus_blocks_vault_time ON focus_blocks (vault_id, start_time, end_time);
CREATE INDEX IF NOT EXISTS idx_focus_blocks_project ON focus_blocks (project_name);
CREATE INDEX IF NOT EXISTS idx_focus_blocks_hlc ON focus_blocks (hlc_timestamp);

CREATE TABLE IF NOT EXISTS session_embeddings_int8 (
    target_id TEXT NOT NULL,
    target_kind TEXT NOT NULL,
    vault_id TEXT NOT NULL DEFAULT 'personal',
    model_name TEXT NOT NULL,
    dims INTEGER NOT NULL DEFAULT 384,
    scale REAL NOT NULL,
    vec_int8 BLOB NOT NULL,
    summary_text TEXT NOT NULL,
    text_blake3 TEXT NOT NULL,
    project_name TEXT,
    git_branch TEXT,
    app_name TEXT NOT NULL,
    app_category TEXT NOT NULL,
    start_time INTEGER NOT NULL,
    duration_seconds INTEGER NOT NULL DEFAULT 0,
    created_at_ms INTEGER NOT NULL,
    PRIMARY KEY (target_id, target_kind)
);
CREATE INDEX IF NOT EXISTS idx_embeddings_vault_time ON session_embeddings_int8 (vault_id, start_time DESC);
CREATE INDEX IF NOT EXISTS idx_session_embeddings_vault_created ON session_embeddings_int8 (vault_id, created_at_ms);

CREATE TABLE IF NOT EXISTS sync_oplog (
    seq INTEGER PRIMARY KEY AUTOINCREMENT,
    op_id TEXT NOT NULL UNIQUE,
    hlc_timestamp TEXT NOT NULL,
    origin_device_id TEXT NOT NULL,
    vault_id TEXT NOT NULL,
    entity_kind TEXT NOT NULL,
    entity_id TEXT NOT NULL,
    op_kind TEXT NOT NULL,
    payload_cipher BLOB,
    payload_json TEXT,
    synced INTEGER NOT NULL DEFAULT 0,
    created_at_ms INTEGER NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_oplog_vault_hlc ON sync_oplog (vault_id, synced, hlc_timestamp);
CREATE INDEX IF NOT EXISTS idx_oplog_hlc ON sync_oplog (hlc_timestamp);
CREATE INDEX IF NOT EXISTS idx_oplog_without_payload ON sync_oplog (entity_kind) WHERE payload_cipher IS NULL;

CREATE TABLE IF NOT EXISTS sync_cursors (
    peer_device_id TEXT NOT NULL,
    vault_id TEXT NOT NULL,
    last_hlc_timestamp TEXT NOT NULL,
    updated_at_ms INTEGER NOT NULL,
    PRIMARY KEY (peer_device_id, vault_id)
);

CREATE TABLE IF NOT EXISTS sync_outbound_cursors (
    vault_id TEXT NOT NULL,
    entity_kind TEXT NOT NULL,
    last_exported_hlc TEXT NOT NULL,
    last_exported_row_id TEXT NOT NULL DEFAULT '',
    updated_at_ms INTEGER NOT NULL,
    PRIMARY KEY (vault_id, entity_kind)
);

CREATE TABLE IF NOT EXISTS sync_segment_quarantine (
    vault_id TEXT NOT NULL,
    device_id TEXT NOT NULL,
    file_name TEXT NOT NULL,
    failure_count INTEGER NOT NULL DEFAULT 1,
    last_error TEXT NOT NULL DEFAULT '',
    next_retry_after_ms INTEGER NOT NULL DEFAULT 0,
    permanently_quarantined INTEGER NOT NULL DEFAULT 0,
    first_failed_at_ms INTEGER NOT NULL,
    last_failed_at_ms INTEGER NOT NULL,
    PRIMARY KEY (vault_id, device_id, file_name)
);

CREATE TABLE IF NOT EXISTS sync_tombstones (
    entity_id TEXT NOT NULL,
    entity_kind TEXT NOT NULL,
    vault_id TEXT NOT NULL,
    hlc_timestamp TEXT NOT NULL,
    origin_device_id TEXT NOT NULL,
    reason TEXT NOT NULL,
    purged_at_ms INTEGER NOT NULL,
    PRIMARY KEY (entity_id, entity_kind)
);
CREATE INDEX IF NOT EXISTS idx_tombstones_vault_hlc ON sync_tombstones (vault_id, hlc_timestamp);
CREATE INDEX IF NOT EXISTS idx_tombstones_hlc ON sync_tombstones (hlc_timestamp);
-- One purge gives all its tombstones the same stamp, so that they are read on by this.
CREATE INDEX IF NOT EXISTS idx_tombstones_order
    ON sync_tombstones (vault_id, hlc_timestamp, entity_id || ':' || entity_kind);

CREATE TABLE IF NOT EXISTS compliance_audit_log (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    seq INTEGER NOT NULL,
    timestamp_ms INTEGER NOT NULL,
    vault_id TEXT NOT NULL,
    event_type TEXT NOT NULL,
    summary TEXT NOT NULL,
    prev_hash TEXT NOT NULL,
    entry_hash TEXT NOT NULL,
    UNIQUE (vault_id, seq)
);
CREATE INDEX IF NOT EXISTS idx_audit_vault_seq ON compliance_audit_log (vault_id, seq DESC);

CREATE TABLE IF NOT EXISTS local_enterprise_state (
    tenant_id TEXT PRIMARY KEY,
    policy_epoch INTEGER NOT NULL DEFAULT 0,
    user_authz_epoch INTEGER NOT NULL DEFAULT 0,
    last_seen_utc_unix INTEGER NOT NULL DEFAULT 0,
    last_monotonic_ns INTEGER NOT NULL DEFAULT 0,
    read_access_locked INTEGER NOT NULL DEFAULT 0,
    pending_shred_command_id TEXT
);

CREATE TABLE IF NOT EXISTS local_legal_holds (
    hold_id TEXT PRIMARY KEY,
    vault_id TEXT NOT NULL,
    active INTEGER NOT NULL DEFAULT 1,
    applied_at INTEGER NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_legal_holds_vault_active ON local_legal_holds (vault_id, active);

CREATE TABLE IF NOT EXISTS saml_assertion_replay (
    assertion_id TEXT PRIMARY KEY,
    expires_at_unix INTEGER NOT NULL,
    recorded_at_unix INTEGER NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_saml_assertion_replay_exp ON saml_assertion_replay (expires_at_unix);

CREATE TABLE IF NOT EXISTS consent_records (
    consent_key TEXT NOT NULL,
    vault_id TEXT NOT NULL,
    granted INTEGER NOT NULL,
    policy_version TEXT NOT NULL,
    recorded_at_ms INTEGER NOT NULL,
    hlc_timestamp TEXT NOT NULL,
    PRIMARY KEY (consent_key, vault_id)
);

CREATE TABLE IF NOT EXISTS decisions_and_notes (
    id TEXT PRIMARY KEY,
    vault_id TEXT NOT NULL DEFAULT 'personal',
    project_id TEXT REFERENCES projects(id) ON DELETE SET NULL,
    project_name TEXT,
    title TEXT NOT NULL DEFAULT '',
    content TEXT NOT NULL DEFAULT '',
    category TEXT NOT NULL DEFAULT 'decision',
    tags_json TEXT NOT NULL DEFAULT '[]',
    summary TEXT NOT NULL DEFAULT '',
    context_json TEXT NOT NULL DEFAULT '{}',
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL DEFAULT 0,
    updated_at_hlc TEXT
);
CREATE INDEX IF NOT EXISTS idx_decisions_vault_hlc ON decisions_and_notes (vault_id, updated_at_hlc);
CREATE INDEX IF NOT EXISTS idx_decisions_hlc ON decisions_and_notes (updated_at_hlc);
CREATE INDEX IF NOT EXISTS idx_decisions_vault_time ON decisions_and_notes (vault_id, created_at DESC);
CREATE INDEX IF NOT EXISTS idx_decisions_project ON decisions_and_notes (vault_id, project_name);

CREATE TABLE IF NOT EXISTS privacy_rules (
    id TEXT PRIMARY KEY,
    rule_kind TEXT NOT NULL,
    pattern TEXT NOT NULL,
    created_at_ms INTEGER NOT NULL,
    UNIQUE (rule_kind, pattern)
);

CREATE TABLE IF NOT EXISTS daemon_metrics (
    metric_key TEXT PRIMARY KEY,
    metric_value INTEGER NOT NULL DEFAULT 0,
    updated_at_ms INTEGER NOT NULL
);

CREATE TABLE IF NOT EXISTS auth_accounts (
    account_id TEXT PRIMARY KEY,
    provider TEXT NOT NULL,
    email TEXT NOT NULL,
    display_name TEXT,
    avatar_url TEXT,
    tenant_id TEXT,
    vault_id TEXT NOT NULL DEFAULT 'personal',
    protected_access_token BLOB,
    protected_refresh_token BLOB,
    id_token TEXT,
    token_expires_at_ms INTEGER,
    created_at_ms INTEGER NOT NULL,
    last_login_at_ms INTEGER NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_auth_accounts_provider_email ON auth_accounts (provider, email);

CREATE TABLE IF NOT EXISTS email_verification_challenges (
    challenge_id TEXT PRIMARY KEY,
    email TEXT NOT NULL,
    code_hash TEXT NOT NULL,
    token_hash TEXT NOT NULL,
    attempts INTEGER NOT NULL DEFAULT 0,
    max_attempts INTEGER NOT NULL DEFAULT 5,
    expires_at_ms INTEGER NOT NULL,
    verified INTEGER NOT NULL DEFAULT 0,
    created_at_ms INTEGER NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_email_challenges_email ON email_verification_challenges (email, expires_at_ms);

CREATE TABLE IF NOT EXISTS org_policy_manifests (
    manifest_id TEXT PRIMARY KEY,
    tenant_id TEXT NOT NULL UNIQUE,
    organization_name TEXT NOT NULL,
    allowed_domains TEXT NOT NULL,
    enforce_hipaa INTEGER NOT NULL DEFAULT 0,
    enforce_gdpr INTEGER NOT NULL DEFAULT 0,
    enforce_soc2 INTEGER NOT NULL DEFAULT 0,
    allow_cloud_sync INTEGER NOT NULL DEFAULT 1,
    restricted_repo_patterns TEXT NOT NULL,
    restricted_path_prefixes TEXT NOT NULL,
    public_key_hex TEXT NOT NULL,
    signature_hex TEXT NOT NULL,
    enrolled_at_ms INTEGER NOT NULL
);

CREATE TABLE IF NOT EXISTS wrapped_vault_keys (
    vault_id TEXT PRIMARY KEY,
    algorithm TEXT NOT NULL,
    salt_hex TEXT NOT NULL,
    nonce_hex TEXT NOT NULL,
    ciphertext_hex TEXT NOT NULL,
    memory_cost_kib INTEGER NOT NULL,
    iterations INTEGER NOT NULL,
    parallelism INTEGER NOT NULL,
    created_at_ms INTEGER NOT NULL
);

CREATE TABLE IF NOT EXISTS document_artifacts (
    artifact_id TEXT PRIMARY KEY,
    vault_id TEXT NOT NULL DEFAULT 'personal',
    source_kind TEXT NOT NULL,
    title TEXT NOT NULL,
    file_path_or_url TEXT NOT NULL,
    project_name TEXT,
    content_blake3 TEXT NOT NULL,
    byte_len INTEGER NOT NULL,
    chunk_count INTEGER NOT NULL,
    first_seen_ms INTEGER NOT NULL,
    last_accessed_ms INTEGER NOT NULL,
    hlc_timestamp TEXT NOT NULL,
    origin_device_id TEXT NOT NULL,
    metadata_json TEXT,
    app_name TEXT,
    source_path TEXT
);
CREATE INDEX IF NOT EXISTS idx_doc_artifacts_vault_time ON document_artifacts (vault_id, last_accessed_ms DESC);
CREATE INDEX IF NOT EXISTS idx_doc_artifacts_blake3 ON document_artifacts (content_blake3);
CREATE INDEX IF NOT EXISTS idx_doc_artifacts_path ON document_artifacts (file_path_or_url);
CREATE INDEX IF NOT EXISTS idx_doc_artifacts_hlc ON document_artifacts (hlc_timestamp);
CREATE INDEX IF NOT EXISTS idx_doc_artifacts_folded_path
ON document_artifacts (LOWER(REPLACE(file_path_or_url, '\', '/')));

-- Copies of a document lie in several places of this device.
CREATE TABLE IF NOT EXISTS document_places (
    artifact_id TEXT NOT NULL REFERENCES document_artifacts(artifact_id) ON DELETE CASCADE,
    path TEXT NOT NULL,
    title TEXT NOT NULL,
    last_seen_ms INTEGER NOT NULL,
    PRIMARY KEY (artifact_id, path)
) WITHOUT ROWID;
CREATE INDEX IF NOT EXISTS idx_document_places_path ON document_places (path);

CREATE TABLE IF NOT EXISTS document_chunks (
    chunk_id TEXT PRIMARY KEY,
    artifact_id TEXT NOT NULL REFERENCES document_artifacts(artifact_id) ON DELETE CASCADE,
    vault_id TEXT NOT NULL DEFAULT 'personal',
    chunk_index INTEGER NOT NULL,
    locator_label TEXT,
    text_content TEXT NOT NULL,
    text_blake3 TEXT NOT NULL,
    created_at_ms INTEGER NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_doc_chunks_artifact ON document_chunks (artifact_id, chunk_index);
CREATE INDEX IF NOT EXISTS idx_doc_chunks_vault ON document_chunks (vault_id);

CREATE VIRTUAL TABLE IF NOT EXISTS document_chunks_fts USING fts5(
    chunk_id UNINDEXED, artifact_id UNINDEXED, locator_label, text_content,
    content='document_chunks', content_rowid='rowid',
    tokenize="unicode61 remove_diacritics 2 tokenchars '+#._-'"
);
CREATE TRIGGER IF NOT EXISTS document_chunks_ai AFTER INSERT ON document_chunks BEGIN
    INSERT INTO document_chunks_fts (rowid, chunk_id, artifact_id, locator_label, text_content)
    VALUES (new.rowid, new.chunk_id, new.artifact_id, new.locator_label, new.text_content);
END;
CREATE TRIGGER IF NOT EXISTS document_chunks_ad AFTER DELETE ON document_chunks BEGIN
    INSERT INTO document_chunks_fts (document_chunks_fts, rowid, chunk_id, artifact_id, locator_label, text_content)
    VALUES ('delete', old.rowid, old.chunk_id, old.artifact_id, old.locator_label, old.text_content);
END;
CREATE TRIGGER IF NOT EXISTS document_chunks_au
AFTER UPDATE OF chunk_id, artifact_id, locator_label, text_content ON document_chunks BEGIN
    INSERT INTO document_chunks_fts (document_chunks_fts, rowid, chunk_id, artifact_id, locator_label, text_content)
    VALUES ('delete', old.rowid, old.chunk_id, old.artifact_id, old.locator_label, old.text_content);
    INSERT INTO document_chunks_fts (rowid, chunk_id, artifact_id, locator_label, text_content)
    VALUES (new.rowid, new.chunk_id, new.artifact_id, new.locator_label, new.text_content);
END;

CREATE TABLE IF NOT EXISTS work_actions (
    action_id TEXT PRIMARY KEY,
    session_id TEXT REFERENCES activity_sessions(id) ON DELETE CASCADE,
    artifact_id TEXT REFERENCES document_artifacts(artifact_id) ON DELETE SET NULL,
    vault_id TEXT NOT NULL DEFAULT 'personal',
    action_kind TEXT NOT NULL,
    summary TEXT NOT NULL,
    lines_added INTEGER NOT NULL DEFAULT 0,
    lines_removed INTEGER NOT NULL DEFAULT 0,
    timestamp_ms INTEGER NOT NULL,
    hlc_timestamp TEXT NOT NULL,
    diff_patch TEXT
);
CREATE INDEX IF NOT EXISTS idx_work_actions_vault_time ON work_actions (vault_id, timestamp_ms DESC);
CREATE INDEX IF NOT EXISTS idx_work_actions_session ON work_actions (session_id);
CREATE INDEX IF NOT EXISTS idx_work_actions_hlc ON work_actions (hlc_timestamp);
CREATE INDEX IF NOT EXISTS idx_work_actions_artifact ON work_actions (artifact_id);

CREATE TABLE IF NOT EXISTS chat_threads (
    id TEXT PRIMARY KEY,
    vault_id TEXT NOT NULL DEFAULT 'personal',
    title TEXT NOT NULL,
    model_tier TEXT NOT NULL DEFAULT 'offlineExtractive',
    model_name TEXT NOT NULL DEFAULT 'extractive-synthesizer',
    active_scope_json TEXT NOT NULL DEFAULT '[]',
    created_at_ms INTEGER NOT NULL,
    updated_at_ms INTEGER NOT NULL,
    hlc_timestamp TEXT NOT NULL,
    pinned INTEGER NOT NULL DEFAULT 0,
    archived INTEGER NOT NULL DEFAULT 0
);
CREATE INDEX IF NOT EXISTS idx_chat_threads_vault ON chat_threads (vault_id, updated_at_ms DESC);
CREATE INDEX IF NOT EXISTS idx_chat_threads_order ON chat_threads (vault_id, archived, pinned DESC, updated_at_ms DESC);
CREATE INDEX IF NOT EXISTS idx_chat_threads_hlc ON chat_threads (hlc_timestamp);

CREATE TABLE IF NOT EXISTS chat_messages (
    id TEXT PRIMARY KEY,
    thread_id TEXT NOT NULL REFERENCES chat_threads(id) ON DELETE CASCADE,
    vault_id TEXT NOT NULL DEFAULT 'personal',
    role TEXT NOT NULL,
    content TEXT NOT NULL,
    citations_json TEXT NOT NULL DEFAULT '[]',
    retrieval_stats_json TEXT,
    created_at_ms INTEGER NOT NULL,
    hlc_timestamp TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_chat_messages_thread ON chat_messages (thread_id, created_at_ms ASC);
CREATE INDEX IF NOT EXISTS idx_chat_messages_vault ON chat_messages (vault_id, created_at_ms DESC);
CREATE INDEX IF NOT EXISTS idx_chat_messages_hlc ON chat_messages (hlc_timestamp);

CREATE TABLE IF NOT EXISTS document_chunks_v2 (
    chunk_id TEXT PRIMARY KEY,
    artifact_id TEXT NOT NULL REFERENCES document_artifacts(artifact_id) ON DELETE CASCADE,
    vault_id TEXT NOT NULL DEFAULT 'personal',
    chunk_index INTEGER NOT NULL,
    raw_text TEXT NOT NULL,
    contextual_text TEXT NOT NULL,
    section_heading TEXT,
    byte_start INTEGER NOT NULL,
    byte_end INTEGER NOT NULL,
    page_number INTEGER,
    embedding_int8 BLOB NOT NULL,
    created_at_ms INTEGER NOT NULL,
    hlc_timestamp TEXT NOT NULL,
    app_name TEXT,
    source_path TEXT
);
CREATE INDEX IF NOT EXISTS idx_doc_chunks_v2_vault_time ON document_chunks_v2 (vault_id, created_at_ms DESC);
CREATE INDEX IF NOT EXISTS idx_doc_chunks_v2_artifact ON document_chunks_v2 (artifact_id, chunk_index ASC);
CREATE INDEX IF NOT EXISTS idx_doc_chunks_v2_hlc ON document_chunks_v2 (hlc_timestamp);
-- The condition stands word for word in the query for overviews, or the engine reads every passage.
CREATE INDEX IF NOT EXISTS idx_doc_chunks_v2_overviews ON document_chunks_v2 (vault_id)
WHERE chunk_id LIKE '%#intel_overview' OR section_heading LIKE '%overview%';

-- Holds the words and no text. The passages' writer keeps it, because their columns are sealed. A full stop is no part
-- of a word here, or none would be found that ends a sentence. Earlier versions also write contextual_text.
CREATE VIRTUAL TABLE IF NOT EXISTS document_chunks_fts_v2 USING fts5(
    title, path, section_heading, raw_text, contextual_text UNINDEXED,
    content='', contentless_delete=1, tokenize="unicode61 remove_diacritics 2 tokenchars '+#'"
);
CREATE VIRTUAL TABLE IF NOT EXISTS document_words USING fts5vocab(document_chunks_fts_v2, row);
CREATE TRIGGER IF NOT EXISTS document_artifacts_renamed AFTER UPDATE OF title, file_path_or_url ON document_artifacts
WHEN old.title <> new.title OR old.file_path_or_url <> new.file_path_or_url BEGIN
    DELETE FROM document_chunks_fts_v2
    WHERE rowid IN (SELECT rowid FROM document_chunks_v2 WHERE artifact_id = new.artifact_id);
    INSERT INTO document_chunks_fts_v2 (rowid, title, path, section_heading, raw_text)
    SELECT c.rowid, new.title, new.file_path_or_url, c.section_heading, COALESCE(d.text_content, c.contextual_text)
    FROM document_chunks_v2 c LEFT JOIN document_chunks d ON d.chunk_id = c.chunk_id
    WHERE c.artifact_id = new.artifact_id;
END;

CREATE TABLE IF NOT EXISTS kg_entities (
    entity_id TEXT PRIMARY KEY,
    vault_id TEXT NOT NULL DEFAULT 'personal',
    canonical_name TEXT NOT NULL,
    canonical_name_hmac TEXT,
    entity_type TEXT NOT NULL,
    summary TEXT,
    embedding_int8 BLOB,
    created_at_ms INTEGER NOT NULL,
    updated_at_ms INTEGER NOT NULL,
    updated_at_hlc TEXT
);
CREATE INDEX IF NOT EXISTS idx_kg_entities_vault_hlc ON kg_entities (vault_id, updated_at_hlc);
CREATE INDEX IF NOT EXISTS idx_kg_entities_hlc ON kg_entities (updated_at_hlc);
CREATE UNIQUE INDEX IF NOT EXISTS idx_kg_entities_vault_name_hmac
    ON kg_entities (vault_id, canonical_name_hmac, entity_type);
CREATE INDEX IF NOT EXISTS idx_kg_entities_type ON kg_entities (vault_id, entity_type);

CREATE TABLE IF NOT EXISTS kg_relations (
    relation_id TEXT PRIMARY KEY,
    vault_id TEXT NOT NULL DEFAULT 'personal',
    source_id TEXT NOT NULL REFERENCES kg_entities(entity_id) ON DELETE CASCADE,
    target_id TEXT NOT NULL REFERENCES kg_entities(entity_id) ON DELETE CASCADE,
    relation_type TEXT NOT NULL,
    weight REAL NOT NULL DEFAULT 1.0,
    valid_from INTEGER NOT NULL,
    valid_to INTEGER,
    origin_artifact_id TEXT REFERENCES document_artifacts(artifact_id) ON DELETE SET NULL,
    origin_session_id TEXT REFERENCES activity_sessions(id) ON DELETE SET NULL,
    hlc_timestamp TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_kg_relations_active_src ON kg_relations (vault_id, source_id, valid_to);
CREATE INDEX IF NOT EXISTS idx_kg_relations_active_tgt ON kg_relations (vault_id, target_id, valid_to);
CREATE INDEX IF NOT EXISTS idx_kg_relations_type ON kg_relations (vault_id, relation_type);
CREATE INDEX IF NOT EXISTS idx_kg_relations_hlc ON kg_relations (hlc_timestamp);
CREATE INDEX IF NOT EXISTS idx_kg_relations_artifact ON kg_relations (origin_artifact_id);
CREATE INDEX IF NOT EXISTS idx_kg_relations_session ON kg_relations (origin_session_id);
CREATE INDEX IF NOT EXISTS idx_kg_relations_source ON kg_relations (source_id);
CREATE INDEX IF NOT EXISTS idx_kg_relations_target ON kg_relations (target_id);

CREATE TABLE IF NOT EXISTS semantic_facts (
    fact_id TEXT PRIMARY KEY,
    vault_id TEXT NOT NULL DEFAULT 'personal',
    subject TEXT NOT NULL,
    subject_hmac TEXT,
    predicate TEXT NOT NULL,
    predicate_hmac TEXT,
    object_value TEXT NOT NULL,
    fact_text TEXT NOT NULL,
    confidence REAL NOT NULL DEFAULT 0.8,
    source_ids_json TEXT NOT NULL DEFAULT '[]',
    valid_from_ms INTEGER NOT NULL,
    valid_to_ms INTEGER,
    superseded_by_fact_id TEXT,
    created_at_ms INTEGER NOT NULL,
    updated_at_ms INTEGER NOT NULL,
    hlc_timestamp TEXT NOT NULL,
    origin_device_id TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_semantic_facts_vault_subj_pred
    ON semantic_facts (vault_id, subject_hmac, predicate_hmac, valid_to_ms);
CREATE INDEX IF NOT EXISTS idx_semantic_facts_vault_valid
    ON semantic_facts (vault_id, valid_from_ms DESC, valid_to_ms);
CREATE INDEX IF NOT EXISTS idx_semantic_facts_hlc ON semantic_facts (hlc_timestamp);

CREATE TABLE IF NOT EXISTS procedural_memories (
    proc_id TEXT PRIMARY KEY,
    vault_id TEXT NOT NULL DEFAULT 'personal',
    trigger_pattern TEXT NOT NULL,
    trigger_hmac TEXT,
    playbook_title TEXT NOT NULL,
    steps_json TEXT NOT NULL DEFAULT '[]',
    commands_json TEXT NOT NULL DEFAULT '[]',
    evidence_count INTEGER NOT NULL DEFAULT 1,
    confidence REAL NOT NULL DEFAULT 0.75,
    last_observed_ms INTEGER NOT NULL,
    created_at_ms INTEGER NOT NULL,
    updated_at_ms INTEGER NOT NULL,
    hlc_timestamp TEXT NOT NULL,
    origin_device_id TEXT NOT NULL
);
CREATE UNIQUE INDEX IF NOT EXISTS idx_procedural_memories_vault_trigger
    ON procedural_memories (vault_id, trigger_hmac);
CREATE INDEX IF NOT EXISTS idx_procedural_memories_hlc ON procedural_memories (hlc_timestamp);

CREATE TABLE IF NOT EXISTS meetings (
    id TEXT PRIMARY KEY,
    vault_id TEXT NOT NULL,
    project_id TEXT REFERENCES projects(id) ON DELETE SET NULL,
    calendar_event_id TEXT,
    title TEXT NOT NULL,
    started_at_ms INTEGER NOT NULL,
    ended_at_ms INTEGER,
    capture_mode TEXT NOT NULL
        CHECK(capture_mode IN ('wasapi_loopback','coreaudio_tap','screencapturekit','pipewire','mic_only')),
    asr_model TEXT NOT NULL,
    user_bullets_md TEXT NOT NULL DEFAULT '',
    blended_summary_md TEXT NOT NULL DEFAULT '',
    attendees_json TEXT NOT NULL DEFAULT '[]',
    raw_audio_persisted INTEGER NOT NULL DEFAULT 0 CHECK(raw_audio_persisted = 0),
    hlc_timestamp TEXT NOT NULL,
    deleted_at_ms INTEGER
);
CREATE INDEX IF NOT EXISTS idx_meetings_vault_started ON meetings (vault_id, started_at_ms DESC);
CREATE INDEX IF NOT EXISTS idx_meetings_hlc ON meetings (hlc_timestamp);

CREATE TABLE IF NOT EXISTS meeting_utterances (
    id TEXT PRIMARY KEY,
    meeting_id TEXT NOT NULL REFERENCES meetings(id) ON DELETE CASCADE,
    vault_id TEXT NOT NULL,
    speaker_id TEXT NOT NULL,
    speaker_label TEXT NOT NULL,
    channel TEXT NOT NULL CHECK(channel IN ('mic','loopback')),
    start_offset_ms INTEGER NOT NULL,
    end_offset_ms INTEGER NOT NULL,
    text TEXT NOT NULL,
    confidence REAL NOT NULL DEFAULT 1.0
);
CREATE INDEX IF NOT EXISTS idx_utterances_meeting ON meeting_utterances (meeting_id, start_offset_ms ASC);

CREATE TABLE IF NOT EXISTS meeting_action_items (
    id TEXT PRIMARY KEY,
    meeting_id TEXT NOT NULL REFERENCES meetings(id) ON DELETE CASCADE,
    vault_id TEXT NOT NULL,
    description TEXT NOT NULL,
    owner_label TEXT,
    due_at_ms INTEGER,
    status TEXT NOT NULL DEFAULT 'open' CHECK(status IN ('open','done','dismissed')),
    external_ref TEXT,
    created_at_ms INTEGER NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_action_items_meeting ON meeting_action_items (meeting_id);
CREATE INDEX IF NOT EXISTS idx_action_items_vault_status ON meeting_action_items (vault_id, status, due_at_ms);

CREATE VIRTUAL TABLE IF NOT EXISTS meeting_utterances_fts USING fts5(
    utterance_id UNINDEXED, meeting_id UNINDEXED, vault_id UNINDEXED, speaker_label, text,
    tokenize = 'unicode61'
);

CREATE VIRTUAL TABLE IF NOT EXISTS meeting_notes_fts USING fts5(
    meeting_id UNINDEXED, vault_id UNINDEXED, title, notes,
    tokenize = 'unicode61'
);

CREATE TABLE IF NOT EXISTS connector_sync_state (
    vault_id TEXT NOT NULL,
    kind TEXT NOT NULL,
    cursor TEXT,
    last_synced_ms INTEGER NOT NULL DEFAULT 0,
    item_count INTEGER NOT NULL DEFAULT 0,
    PRIMARY KEY (vault_id, kind)
);
)sql";

} // namespace vembra::storage
