export interface SlideDeck {
  html: string
  css: string
  slideCount: number
}

/** What features do for the window without a screen of their own. */
export interface FeatureServices {
  'new-items': {
    newDiagram(): unknown
    openMindMap(source: string): unknown
  }
  slides: {
    renderSlideDeck(markdown: string, options: { showEndCard: boolean }): SlideDeck
    buildPresentationPdfHtml(deck: SlideDeck, title: string): string
  }
}

const services: Partial<FeatureServices> = {}

export function registerFeatureService<Name extends keyof FeatureServices>(
  name: Name,
  service: FeatureServices[Name],
): void {
  services[name] = service
}

/** Undefined while the feature isn't part of the program. */
export const featureService = <Name extends keyof FeatureServices>(name: Name): FeatureServices[Name] | undefined =>
  services[name]
