/** What users read when a folder is too large, also when a rename in it is refused for that. */
export const ENTRY_LIMIT_TEXT =
  'This folder has more than 10,000 files and folders, more than Sync supports. Hidden folders such as .git count too. Nothing was changed. Move some notes into another folder or vault, then retry.'
