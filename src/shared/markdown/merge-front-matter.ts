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

type FrontMatterLines = readonly (readonly [key: string, yaml: string | undefined])[]

const writeFields = (fields: FrontMatterFields): FrontMatterLines =>
  Object.entries(fields).map(([key, value]) => [key, value === undefined ? undefined : writeValue(value)])

const writeEntries = (entries: FrontMatterLines): string[] =>
  entries.flatMap(([key, yaml]) => (yaml === undefined ? [] : [`${key}: ${yaml}`]))

function writeBlock(entries: FrontMatterLines): string {
  const lines = writeEntries(entries)
  return lines.length ? ['---', ...lines, '---'].join('\n') : ''
}

/** From its first "---" to its last; nothing for no fields. */
export const serializeFrontMatter = (fields: FrontMatterFields): string => writeBlock(writeFields(fields))

/**
 * Writes values over those of a note's front matter; a key without a value goes. All other lines stay as the user
 * wrote them.
 */
export const mergeFrontMatter = (text: string, fields: FrontMatterFields): string =>
  writeFrontMatterKeys(text, writeFields(fields))

/** The same for values that are YAML already. */
export function writeFrontMatterKeys(text: string, entries: FrontMatterLines): string {
  if (!entries.length) return text
  const body = withoutFrontMatter(text)
  const block = text.slice(0, text.length - body.length)
  const lineEnd = (block || text).includes('\r\n') ? '\r\n' : '\n'
  if (!block) {
    const added = writeBlock(entries)
    return added ? `${added}\n`.replaceAll('\n', lineEnd) + text : text
  }
  const [opening = '', ...rest] = block.split(/\r?\n/)
  const closing = rest.splice(rest.findLastIndex((line) => line.trim()))
  const left = new Map(entries)
  const keys = rest.map((line) => FRONT_MATTER_ENTRY.exec(line)?.[1])
  const lines: string[] = []
  let isReplaced = false
  rest.forEach((line, at) => {
    // An empty line belongs to what stands around it.
    const told = line.trim() ? line : (rest.slice(at).find((next) => next.trim()) ?? '')
    if (isReplaced && CONTINUED.test(told)) return
    const key = keys[at]
    // Of a key that is there twice, the last one counts.
    isReplaced = key !== undefined && left.has(key) && (left.get(key) === undefined || keys.lastIndexOf(key) === at)
    if (!isReplaced) return void lines.push(line)
    lines.push(...writeEntries([[key!, left.get(key!)]]))
    if (keys.lastIndexOf(key) === at) left.delete(key!)
  })
  lines.push(...writeEntries([...left]))
  return lines.some((line) => line.trim()) ? [opening, ...lines, ...closing].join(lineEnd) + body : body
}
