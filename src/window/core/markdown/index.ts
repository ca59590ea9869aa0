type HtmlConverter = typeof import('./html-converter.ts')
export type { HtmlConverter }

let loaded: HtmlConverter | undefined

/** Markdown to HTML, and HTML made safe. Loaded on first use: most windows start without either. */
export const loadHtmlConverter = async (): Promise<HtmlConverter> => (loaded ??= await import('./html-converter.ts'))

/** For those who can't wait, like the clipboard: undefined until it has been loaded. */
export const loadedHtmlConverter = (): HtmlConverter | undefined => loaded
