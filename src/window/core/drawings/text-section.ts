import type { DrawingElement } from './scene.ts'

const textsOf = (elements: readonly DrawingElement[]) =>
  elements.filter(({ type, text, isDeleted }) => type === 'text' && text && !isDeleted)

/** The texts of a drawing, as searches and other programs read them. */
export const textSection = (elements: readonly DrawingElement[]): string =>
  textsOf(elements)
    .map(({ text, id }) => `${text} ^${id}`)
    .join('\n\n')

/**
 * Returns where another program has written this element's text. That program may have changed it, for example to a
 * link.
 */
function findEntry(section: string, element: DrawingElement): { from: number; to: number } | null {
  const mark = ` ^${element.id}`
  const { rawText } = element as { rawText?: string }
  for (const form of [rawText, element.originalText, element.text]) {
    const from = form ? section.indexOf(form + mark) : -1
    if (from === 0 || section[from - 1] === '\n') return { from, to: from + form!.length + mark.length }
  }
  const at = section.indexOf(mark)
  if (at < 0) return null
  const lineBefore = section.lastIndexOf('\n\n', at)
  return { from: lineBefore < 0 ? 0 : lineBefore + 2, to: at + mark.length }
}

const written = ({ id, text, originalText }: DrawingElement) => `${originalText ?? text} ^${id}`

/** Changes only the entries of texts that were changed, added or removed. Whatever else stands there stays. */
export function updateTextSection(
  section: string,
  before: readonly DrawingElement[],
  after: readonly DrawingElement[],
): string {
  const wanted = new Map(textsOf(after).map((element) => [element.id, element]))
  let updated = section
  let lastEntry = 0
  for (const old of textsOf(before)) {
    const next = wanted.get(old.id)
    const entry = next?.text === old.text ? null : findEntry(updated, old)
    if (!entry) continue
    const rest = updated.slice(entry.to)
    updated = updated.slice(0, entry.from) + (next ? written(next) + rest : rest.replace(/^\n\n?/, ''))
  }
  for (const { id } of textsOf(before)) {
    const at = wanted.delete(id) ? updated.indexOf(` ^${id}`) : -1
    if (at >= 0) lastEntry = Math.max(lastEntry, at + ` ^${id}`.length)
  }
  const added = [...wanted.values()].map(written).join('\n\n')
  if (!added) return updated
  if (!lastEntry) return `${added}\n\n${updated.replace(/^\n/, '')}`
  return `${updated.slice(0, lastEntry)}\n\n${added}${updated.slice(lastEntry)}`
}
