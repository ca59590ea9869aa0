import { FRONT_MATTER_ENTRY, withoutFrontMatter } from './front-matter.ts'

type Scalar = string | number | boolean
export type FrontMatterValue = Scalar | readonly Scalar[]
export type FrontMatterFields = Readonly<Record<string, FrontMatterValue | undefined>>

/** Belongs to the key above: the items of a list, or whatever else is written below it. */
const CONTINUED = /^(?:\s+\S|-\s)/
/** Without quotes, these would read back as something else than this text: here or in another program. */
const NEEDS_QUOTES =
  /[:#\p{Cc}]|^$|^\s|\s$|^[-?,[\]{}&*!|>'"%@`]|^[+.]?\d[\d_.]*(?:e[-+]?\d+)?$|^(?:true|false|null|yes|no|on|off|~)$/iu

function writeValue(value: FrontMatterValue): string {
  if (typeof value === 'string') return NEEDS_QUOTES.test(value) ? JSON.stringify(value) : value
  return Array.isArray(value) ? `[${value.map((item) => JSON.stringify(item)).join(', ')}]` : String(value)
}

const writeEntries = (fields: Iterable<[string, FrontMatterValue | undefined]>): string[] =>
  Array.from(fields).flatMap(([key, value]) => (value === undefined ? [] : [`${key}: ${writeValue(value)}`]))

/** From its first "---" to its last; nothing for no fields. */
export function serializeFrontMatter(fields: FrontMatterFields): string {
  const lines = writeEntries(Object.entries(fields))
  return lines.length ? ['---', ...lines, '---'].join('\n') : ''
}

/**
 * Writes values over those of a note's front matter; a key without a value goes. All other lines stay as the user
 * wrote them.
 */
export function mergeFrontMatter(text: string, fields: FrontMatterFields): string {
  const body = withoutFrontMatter(text)
  const block = text.slice(0, text.length - body.length)
  if (!block) {
    const added = serializeFrontMatter(fields)
    return added ? `${added}\n${text}` : text
  }
  const lineEnd = block.includes('\r\n') ? '\r\n' : '\n'
  const [opening = '', ...rest] = block.split(/\r?\n/)
  const closing = rest.splice(rest.findLastIndex((line) => line.trim()))
  const left = new Map(Object.entries(fields))
  const lines: string[] = []
  let isReplaced = false
  rest.forEach((line, at) => {
    // An empty line belongs to what stands around it.
    const told = line.trim() ? line : (rest.slice(at).find((next) => next.trim()) ?? '')
    if (isReplaced && CONTINUED.test(told)) return
    const key = FRONT_MATTER_ENTRY.exec(line)?.[1]
    isReplaced = key !== undefined && Object.hasOwn(fields, key)
    if (!isReplaced) return void lines.push(line)
    lines.push(...writeEntries([[key!, left.get(key!)]]))
    left.delete(key!)
  })
  lines.push(...writeEntries(left))
  return lines.some((line) => line.trim()) ? [opening, ...lines, ...closing].join(lineEnd) + body : body
}
