export {
  clipboardExtension,
  LINEWISE_CLIPBOARD_TYPE,
  offerMarkdown,
  pastedLine,
  readPage,
  type ClipboardOptions,
} from './clipboard.ts'
export { beginDrag, dropDragged } from './dragged-text.ts'
export { htmlToMarkdown } from './html-to-markdown.ts'
