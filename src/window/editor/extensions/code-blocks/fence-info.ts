/** What stands after the opening fence of a code block. */
export interface CodeFenceInfo {
  language: string
  title: string | null
  lineNumbers: boolean
  startLine: number
}

const token = /(?<![^\s="'])([^\s="']+)=("[^"]*"|'[^']*'|\S+)|"[^"]*"|'[^']*'|\S+/g
const titleKeys = new Set(['title', 'filename', 'file'])
const numberKeys = new Set(['line-numbers', 'linenumbers', 'linenos'])
const startKeys = new Set(['line-start', 'linestart', 'start'])

const unquoteFenceValue = (value: string) => /^(["'])([^]*)\1$/.exec(value)?.[2] ?? value
const withoutBraces = (text: string) => text.replace(/^\{/, '').replace(/\}$/, '')

const tokenizeFenceInfo = (text: string) =>
  Array.from(
    text
      .trim()
      .replace(/^\{\s*/, '')
      .replace(/(?<!\s)\s*\}$/, '')
      .matchAll(token),
    ([part]) => withoutBraces(part),
  )

export function parseCodeFenceInfo(text: string): CodeFenceInfo {
  const info: CodeFenceInfo = { language: '', title: null, lineNumbers: false, startLine: 1 }
  for (const part of tokenizeFenceInfo(text)) {
    const equals = /^["']/.test(part) ? -1 : part.indexOf('=')
    if (equals < 0) {
      if (numberKeys.has(part.toLowerCase())) info.lineNumbers = true
      else info.language ||= part
      continue
    }
    const key = part.slice(0, equals).toLowerCase()
    const value = unquoteFenceValue(part.slice(equals + 1).trim())
    if (titleKeys.has(key)) info.title = value || info.title
    else if (numberKeys.has(key)) info.lineNumbers = value !== 'false' && value !== '0'
    else if (startKeys.has(key)) {
      const start = Number.parseInt(value, 10)
      if (Number.isSafeInteger(start) && start > 0) info.startLine = start
    }
  }
  return info
}
