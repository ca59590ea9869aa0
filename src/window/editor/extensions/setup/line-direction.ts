import { RangeSetBuilder } from '@codemirror/state'
import { Decoration, ViewPlugin, type DecorationSet, type EditorView, type ViewUpdate } from '@codemirror/view'
import { frontMatterEnd } from '#editor/dialect/index.ts'
import { linePrefix } from './line-prefix.ts'

export type LineDirection = 'auto' | 'ltr' | 'rtl'

const rightToLeft = 'Arabic Hebrew Syriac Thaana'
const leftToRight = `Armenian Bengali Bopomofo Buhid Canadian_Aboriginal Cherokee Cyrillic Devanagari Ethiopic Georgian
  Greek Gujarati Gurmukhi Han Hangul Hanunoo Hiragana Kannada Katakana Khmer Lao Latin Limbu Malayalam Mongolian Myanmar
  Ogham Oriya Runic Sinhala Tagalog Tagbanwa Tamil Telugu Thai Tibetan Yi`
const letters = (scripts: string) => `(?=\\p{L})[${scripts.replace(/(\w+)\s*/g, '\\p{Script=$1}')}]`

/** Digits and signs run with the text around them; Braille has no letters, but a direction. */
const firstStrong = new RegExp(
  `(\\u200f|${letters(rightToLeft)})|\\u200e|\\p{Script=Braille}|${letters(leftToRight)}`,
  'u',
)

/** "auto" when nothing in the text tells. */
export function detectLineDirection(text: string): LineDirection {
  const { indent, marker } = linePrefix(text)
  // The type of a callout is an English word in every language.
  const words = text.slice(indent.length + marker.length).replace(/^\[![\w-]+\][+-]?\s+(?=\S)/, '')
  const strong = firstStrong.exec(words)
  return strong ? (strong[1] ? 'rtl' : 'ltr') : 'auto'
}

const decorations: Record<LineDirection, Decoration> = {
  auto: Decoration.line({ attributes: { dir: 'auto' } }),
  ltr: Decoration.line({ attributes: { dir: 'ltr' } }),
  rtl: Decoration.line({ attributes: { dir: 'rtl' } }),
}

function buildDirections(view: EditorView): DecorationSet {
  const builder = new RangeSetBuilder<Decoration>()
  const metadataEnd = frontMatterEnd(view.state.doc)
  let direction: LineDirection = 'auto'
  for (const { from } of view.viewportLineBlocks) {
    if (from < metadataEnd) continue
    const own = detectLineDirection(view.state.doc.lineAt(from).text)
    if (own !== 'auto') direction = own
    builder.add(from, from, decorations[direction])
  }
  return builder.finish()
}

/** Every line runs as its first letter does, whatever the direction of the window. */
export const lineDirectionPlugin = ViewPlugin.fromClass(
  class {
    directions: DecorationSet
    constructor(view: EditorView) {
      this.directions = buildDirections(view)
    }
    update(update: ViewUpdate) {
      if (update.docChanged || update.viewportChanged || update.heightChanged)
        this.directions = buildDirections(update.view)
    }
  },
  { decorations: ({ directions }) => directions },
)
