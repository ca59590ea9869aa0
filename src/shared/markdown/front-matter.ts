export const isFrontMatterStart = (line: string): boolean => /^---\s*$/.test(line)

/** Some programs end the front matter with "...", which YAML allows. */
export const isFrontMatterEnd = (line: string): boolean => /^(?:---|\.\.\.)\s*$/.test(line)

/** How many lines the front matter takes, its first and last included; 0 without a last one. */
export function frontMatterLength(lines: readonly string[]): number {
  if (!isFrontMatterStart(lines[0] ?? '')) return 0
  return lines.findIndex((line, index) => index > 0 && isFrontMatterEnd(line)) + 1
}

const CLOSING = /\n(?:---|\.\.\.)[^\S\n]*(?:\n|$)/g

/** Returns the text below the front matter, or the whole text if there is none. */
export function withoutFrontMatter(text: string): string {
  if (!/^---[^\S\n]*\n/.test(text)) return text
  CLOSING.lastIndex = text.indexOf('\n')
  return CLOSING.test(text) ? text.slice(CLOSING.lastIndex) : text
}

/** Returns the front matter, from its first line to the last "---", or an empty text. */
export const frontMatterOf = (text: string): string => text.slice(0, text.length - withoutFrontMatter(text).length)
