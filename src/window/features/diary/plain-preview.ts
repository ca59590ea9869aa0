/** The first words of a day without the signs of Markdown and of repeated blocks. */
export const plainPreview = (preview: string): string =>
  preview
    .replace(/(^|\s)#{1,6}\s/g, '$1')
    .replace(/\[[ xX/-]\]\s/g, '')
    .replace(/!?\[\[(?:[^\]|]*\|)?([^\]]*)\]\]/g, '$1')
    .replace(/\s@series:\S*/g, '')
    .replace(/\*\*|__|~~|==|`/g, '')
