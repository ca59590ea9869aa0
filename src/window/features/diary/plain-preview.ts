import { PREVIEW_LENGTH } from '#core/daily-notes/index.ts'

/** The first words of a day without the signs of Markdown and of repeated blocks. */
export const plainPreview = (preview: string): string =>
  preview
    // The preview may end within a word, which is removed. Some languages have no spaces, so at most 20 characters are.
    .replace(/\S{0,20}$/, (end) => (preview.length === PREVIEW_LENGTH ? '…' : end))
    .replace(/(^|\s)#{1,6}\s/g, '$1')
    .replace(/\[[ xX/-]\]\s/g, '')
    // oxlint-disable-next-line regexp/no-super-linear-move -- a preview has at most `PREVIEW_LENGTH` letters
    .replace(/!?\[\[(?:[^\]|]*\|)?([^\]]*)\]\]/g, '$1')
    .replace(/\s@series:\S*/g, '')
    .replace(/\*\*|__|~~|==|`/g, '')

/** Begins shortly before the searched words if the line would cut them off. */
export function fromWords(text: string, searched: string): string {
  const at = text.toLowerCase().indexOf(searched.toLowerCase())
  return at < 60 ? text : `…${text.slice(text.lastIndexOf(' ', at - 20) + 1)}`
}
