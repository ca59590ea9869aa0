export { backlinkModel, type BacklinkRow, type NoteLink } from './backlink-model.ts'
export { SearchModel, type ContentSearchHit, type TitleSearchHit } from './search-model.ts'
