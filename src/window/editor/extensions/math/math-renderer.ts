import { MathJaxMhchemFontExtension } from '@mathjax/mathjax-mhchem-font-extension/js/svg.js'
import { liteAdaptor } from '@mathjax/src/js/adaptors/liteAdaptor.js'
import { RegisterHTMLHandler } from '@mathjax/src/js/handlers/html.js'
import { TeX } from '@mathjax/src/js/input/tex.js'
import '@mathjax/src/js/input/tex/base/BaseConfiguration.js'
import '@mathjax/src/js/input/tex/ams/AmsConfiguration.js'
import '@mathjax/src/js/input/tex/newcommand/NewcommandConfiguration.js'
import '@mathjax/src/js/input/tex/boldsymbol/BoldsymbolConfiguration.js'
import '@mathjax/src/js/input/tex/color/ColorConfiguration.js'
import '@mathjax/src/js/input/tex/cancel/CancelConfiguration.js'
import '@mathjax/src/js/input/tex/mhchem/MhchemConfiguration.js'
import { mathjax } from '@mathjax/src/js/mathjax.js'
import { SVG } from '@mathjax/src/js/output/svg.js'
import { sanitizeMath } from '#core/markdown/sanitize-html.ts'

export interface MathExpression {
  source: string
  display: boolean
}

/** Rare characters of the font come in files of their own, fetched when an expression holds one. */
const fontFiles = import.meta.glob('/node_modules/@mathjax/mathjax-newcm-font/mjs/svg/dynamic/*.js')

mathjax.asyncLoad = (name: string) => {
  const file = name.slice(name.lastIndexOf('/') + 1)
  const load = Object.entries(fontFiles).find(([path]) => path.endsWith(`/${file}`))?.[1]
  return load ? load() : Promise.reject(new Error(`No font file ${file}`))
}

const adaptor = liteAdaptor()
RegisterHTMLHandler(adaptor)

const input = new TeX({
  packages: ['base', 'ams', 'newcommand', 'boldsymbol', 'color', 'cancel', 'mhchem'],
  maxBuffer: 10_000,
  maxMacros: 1000,
})
// In one piece: between several, the blanks of the note's font would stand.
const output = new SVG({ fontCache: 'none', linebreaks: { inline: false } })
output.font.addExtension(MathJaxMhchemFontExtension)
const page = mathjax.document('', { InputJax: input, OutputJax: output })

/** In milliseconds. A batch may block the window for this long at a time. */
const longestPause = 12

/** Each expression as SVG markup, in order. */
export async function renderMathBatch(expressions: readonly MathExpression[]): Promise<string[]> {
  const markup: string[] = []
  let started = performance.now()
  for (const { source, display } of expressions) {
    input.reset()
    const node = await page.convertPromise(source, { display })
    markup.push(sanitizeMath(adaptor.outerHTML(node)))
    if (performance.now() - started > longestPause) {
      await new Promise((resolve) => setTimeout(resolve))
      started = performance.now()
    }
  }
  return markup
}
