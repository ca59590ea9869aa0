/** A line that holds one iframe tag and nothing else. */
export interface IframeTag {
  src: string
  title: string
}

const iframeLine = /^\s*<iframe\s([^>]*)>\s*<\/iframe>\s*$/i
const attribute = (name: string) => new RegExp(`(?:^|\\s)${name}=(?:"([^"]*)"|'([^']*)')`, 'i')
const srcAttribute = attribute('src')
const titleAttribute = attribute('title')

const valueOf = (match: RegExpExecArray | null) => match && (match[1] ?? match[2] ?? '')

export function parseIframeLine(line: string): IframeTag | null {
  if (!/^\s*<iframe/i.test(line)) return null
  const attributes = iframeLine.exec(line)?.[1]
  const src = attributes && valueOf(srcAttribute.exec(attributes))
  return src ? { src, title: valueOf(titleAttribute.exec(attributes)) ?? 'Embedded content' } : null
}
