import inter from '#core/ui/theme/fonts/inter.woff2'
import jetBrainsMono from '#core/ui/theme/fonts/jetbrains-mono.woff2'
import type { SlideDeck } from './render-slide-deck.ts'

const escapeText = (text: string) => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')

async function fontFace(family: string, address: string): Promise<string> {
  const file = await (await fetch(address)).blob()
  const data = await new Promise((resolve, reject) => {
    const reader = new FileReader()
    reader.onload = () => resolve(reader.result)
    reader.onerror = () => reject(reader.error)
    reader.readAsDataURL(file)
  })
  return `@font-face { font-family: '${family}'; font-weight: 100 900; src: url(${data}) format('woff2') }`
}

/** A document of its own with one slide on each page; it reaches no file of the program, so it brings its fonts. */
export async function buildPresentationPdfHtml({ html, css }: SlideDeck, title: string): Promise<string> {
  const fonts = await Promise.all([fontFace('Inter', inter), fontFace('Yorv Code', jetBrainsMono)])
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
