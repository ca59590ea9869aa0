/**
 * What an inbox capture says, as against what one device has done with it. Sync compares digests of these columns in
 * this order, so it must not change.
 */
export const CAPTURE_CONTENT_COLUMNS: readonly string[] = [
  'kind',
  'source',
  'raw_input',
  'title',
  'subtitle',
  'detail',
  'description',
  'source_url',
  'preview_json',
  'actions_json',
  'object_json',
  'metadata_json',
  'state',
  'captured_at',
  'promoted_note_path',
  'note_path',
]

/** Those with the path of a note. */
export const CAPTURE_NOTE_COLUMNS = ['promoted_note_path', 'note_path'] as const
