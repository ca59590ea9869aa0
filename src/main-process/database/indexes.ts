/** In the order of creation. */
const INDEXED_COLUMNS = {
  idx_notes_intent: 'notes(intent)',
  idx_notes_state: 'notes(state)',
  idx_notes_modified: 'notes(modified)',
  idx_notes_title: 'notes(title)',
  idx_notes_bucket: 'notes(bucket)',
  idx_backlinks_target_path: 'backlinks(target_path)',
  idx_backlinks_target_name: 'backlinks(target_name)',
  idx_backlinks_source: 'backlinks(source_path)',
  idx_note_tags_path: 'note_tags(note_path)',
  idx_note_tags_tag: 'note_tags(tag_id)',
  idx_auto_tags_path: 'auto_tags(note_path)',
  idx_auto_tags_tag: 'auto_tags(tag)',
  idx_auto_tags_source: 'auto_tags(source)',
  idx_auto_tags_confirmed: 'auto_tags(confirmed)',
  idx_action_items_note: 'action_items(note_path)',
  idx_action_items_status: 'action_items(status)',
  idx_action_items_due: 'action_items(due_date)',
  idx_action_items_hash: 'action_items(note_path, content_hash)',
  idx_action_items_task_id: 'action_items(task_id)',
  idx_scratchpad_created: 'scratchpad_entries(created_at DESC)',
  idx_inbox_captures_state_seen: 'inbox_captures(state, last_seen_at DESC)',
  idx_inbox_captures_kind: 'inbox_captures(kind)',
  idx_inbox_captures_source_url: 'inbox_captures(source_url)',
  idx_inbox_blobs_capture: 'inbox_capture_blobs(capture_id)',
  idx_attachments_note: 'note_attachments(note_path)',
  idx_waiting_attachments_note: 'waiting_attachments(note_path)',
  idx_waiting_attachments_modified: 'waiting_attachments(note_modified)',
  idx_audio_recordings_note: 'audio_recordings(note_path)',
  idx_audio_recordings_status: 'audio_recordings(transcript_status)',
  idx_audio_recordings_recorded: 'audio_recordings(recorded_at DESC)',
  idx_audio_recordings_lease: 'audio_recordings(transcript_status, transcript_started_at)',
  idx_ask_brain_chats_updated: 'ask_brain_chats(updated_at DESC)',
  idx_ask_brain_messages_chat: 'ask_brain_messages(chat_id)',
  idx_kanban_order_note: 'kanban_task_order(note_path)',
  idx_kanban_boards_path: 'kanban_boards(note_path)',
  idx_sync_state_status: 'sync_state(sync_status)',
  idx_sync_state_blob: 'sync_state(blob_id)',
  idx_sync_state_vault: 'sync_state(vault_id)',
  idx_sync_queue_path: 'sync_queue(file_path)',
  idx_sync_queue_queued: 'sync_queue(queued_at)',
  idx_sync_queue_vault: 'sync_queue(vault_id)',
  idx_state_queue_vault: 'state_sync_queue(vault_id)',
  idx_sync_deletion_decisions_binding: 'sync_deletion_decisions(local_vault_path, remote_vault_id, status, direction)',
  idx_sync_conflicts_binding: 'sync_conflicts(local_vault_path, remote_vault_id, status, created_at DESC)',
  idx_sync_activity_history_binding: 'sync_activity_history(binding_fingerprint, created_at DESC)',
  idx_sync_conflict_journal_binding:
    'sync_conflict_resolution_journal(local_vault_path, remote_vault_id, state, updated_at)',
  idx_event_note_links_path: 'event_note_links(note_path)',
  idx_cron_schedules_enabled: 'cron_schedules(enabled)',
  idx_cron_schedules_next_run: 'cron_schedules(next_run)',
  idx_cron_log_schedule: 'cron_execution_log(schedule_id)',
  idx_cron_log_started: 'cron_execution_log(started_at DESC)',
  idx_audit_log_ts: 'audit_log(timestamp)',
  idx_audit_log_table: 'audit_log(table_name, timestamp)',
  // Links are found by name in any letter case, which the plain index cannot serve.
  backlinks_by_lower_name: 'backlinks(LOWER(target_name))',
}

export type IndexName = keyof typeof INDEXED_COLUMNS

export const INDEX_NAMES = Object.keys(INDEXED_COLUMNS) as IndexName[]

export function createIndex(name: IndexName): string {
  return `CREATE INDEX IF NOT EXISTS ${name} ON ${INDEXED_COLUMNS[name]}`
}
