export interface SlideDeck {
  html: string
  css: string
  slideCount: number
}

/** Makes slides of a note's text. */
export interface SlideRenderer {
  renderSlideDeck(markdown: string, options: { showEndCard: boolean }): SlideDeck
  buildPresentationPdfHtml(deck: SlideDeck, title: string): string
}
