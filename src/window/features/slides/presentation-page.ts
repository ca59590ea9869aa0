import { bundledFontFace } from '#core/export/index.ts'
import type { SlideDeck } from './render-slide-deck.ts'

const escapeText = (text: string) => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')

/** A document of its own with one slide on each page; it reaches no file of the program, so it brings its fonts. */
export async function buildPresentationPdfHtml({ html, css }: SlideDeck, title: string): Promise<string> {
  const fonts = await Promise.all([bundledFontFace('Inter'), bundledFontFace('Yorv Code')])
  return `<!DOCTYPE html>
<html lang="en">
<head>
<meta charset="UTF-8">
<title>${escapeText(title)}</title>
<style>
${fonts.join('\n')}
@page { size: 1280px 720px; margin: 0 }
html, body { margin: 0; padding: 0; background: #0b0b0c }
body { font-family: system-ui, sans-serif; print-color-adjust: exact; -webkit-print-color-adjust: exact }
.marpit > svg { display: block; width: 1280px; height: 720px; break-after: page }
.marpit > svg:last-child { break-after: auto }
${css}
</style>
</head>
<body>
${html}
</body>
</html>
`
}
