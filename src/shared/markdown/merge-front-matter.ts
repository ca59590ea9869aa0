import { FRONT_MATTER_ENTRY } from './front-matter.ts'

type Scalar = string | number | boolean
export type FrontMatterValue = Scalar | readonly Scalar[]

const BLOCK = /^---\r?\n(?:([^]*?)\r?\n)?---(?=\r?\n|$)(?:\r?\n)?/
/** Belongs to the key above: the items of a list, or whatever else is written below it. */
const CONTINUED = /^(?:\s+\S|-\s)/

function writeValue(value: FrontMatterValue): string {
  if (typeof value !== 'string')
    return Array.isArray(value) ? `[${value.map((item) => JSON.stringify(item)).join(', ')}]` : String(value)
  return /[:#\r\n]/.test(value) ? `"${value.replaceAll('"', '\\"').replace(/\r?\n/g, '\\n')}"` : value
}

/**
 * Writes values over those of a note's front matter; a key without a value goes. All other lines stay as the user
 * wrote them.
 */
export function mergeFrontMatter(text: string, fields: Readonly<Record<string, FrontMatterValue | undefined>>): string {
  const block = BLOCK.exec(text)
  const body = block ? text.slice(block[0].length) : text
  const left = new Map(Object.entries(fields))
  const lines: string[] = []
  let isReplaced = false
  for (const line of block?.[1]?.split(/\r?\n/) ?? []) {
    if (isReplaced && CONTINUED.test(line)) continue
    const key = FRONT_MATTER_ENTRY.exec(line)?.[1]
    isReplaced = key !== undefined && Object.hasOwn(fields, key)
    if (!isReplaced) lines.push(line)
    else {
      const value = left.get(key!)
      left.delete(key!)
      if (value !== undefined) lines.push(`${key}: ${writeValue(value)}`)
    }
  }
  for (const [key, value] of left) if (value !== undefined) lines.push(`${key}: ${writeValue(value)}`)
  return lines.some((line) => line.trim()) ? `---\n${lines.join('\n')}\n---\n${body}` : body
}
