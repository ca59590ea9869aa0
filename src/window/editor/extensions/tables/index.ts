export { renderTableCellHtml } from './cell-html.ts'
export { findMarkdownTables, findTableAt, type FoundTable } from './find-tables.ts'
export { tableDecorationsField } from './table-decorations.ts'
export { tableContextMenu } from './table-menu.ts'
