import { backticksAround } from '#shared/markdown/index.ts'
import { texOf, tidyFormulas } from './formulas.ts'
import { safeMarkdownUrl } from './safe-markdown-url.ts'

const dropped = new Set('script style title noscript iframe object embed svg form button input'.split(' '))
const blocks = new Set('p div section article header footer figure figcaption address'.split(' '))

/** Keeps the lines of code as they are until the rest is tidied: no parsed HTML holds this sign. */
const codeLine = '\0'

/** Escapes what Markdown would read as its own. Addresses stay: a backslash would become a part of them. */
const escapeMarkdownText = (text: string) =>
  text.replace(/https?:\/\/[^\s<>]+|[\\`*_[\]<>]/g, (found) => (found.length > 1 ? found : `\\${found}`))

const markdownBlock = (content: string) => (content.trim() ? `\n\n${content.trim()}\n\n` : '')

/** Marks that stand around the content already are not written again, except those that raise or lower it further. */
type OpenMarks = readonly string[]

function marksOf(element: HTMLElement, name: string): string[] {
  const { fontWeight, fontStyle, textDecoration, textDecorationLine, verticalAlign } = element.style
  const isBold = fontWeight
    ? fontWeight.startsWith('bold') || Number(fontWeight) >= 600
    : name === 'b' || name === 'strong'
  const isItalic = fontStyle ? fontStyle === 'italic' : name === 'i' || name === 'em'
  const isStruck = /^(?:s|del|strike)$/.test(name) || `${textDecoration} ${textDecorationLine}`.includes('line-through')
  const marks: [string, boolean][] = [
    ['**', isBold],
    ['*', isItalic],
    ['~~', isStruck],
    ['==', name === 'mark'],
    ['<sub>', name === 'sub' || verticalAlign === 'sub'],
    ['<sup>', name === 'sup' || verticalAlign === 'super'],
  ]
  return marks.flatMap(([mark, applies]) => (applies ? [mark] : []))
}

/** Marks hold only next to a word, and never around paragraphs. */
function wrapIn(marks: readonly string[], content: string): string {
  const text = content.trim()
  if (!text || content.includes('\n\n')) return content
  const [before, after] = [content.slice(0, content.indexOf(text)), content.slice(content.indexOf(text) + text.length)]
  return before + marks.reduce((inside, mark) => mark + inside + mark.replace('<', '</'), text) + after
}

function convertPre(element: HTMLElement): string {
  for (const lineBreak of element.querySelectorAll('br')) lineBreak.replaceWith('\n')
  const code = element.querySelector('code')
  const text = (code ?? element).textContent.replace(/\r\n?/g, '\n').replace(/\n$/, '')
  const fence = backticksAround(text, 3)
  const language = /(?:^|\s)language-([\w+.-]+)/.exec(code?.className ?? '')?.[1] ?? ''
  return markdownBlock(`${fence}${language}\n${text.replace(/^/gm, codeLine)}\n${fence}`)
}

function convertCode(element: HTMLElement): string {
  const text = element.textContent.replace(/\r\n?|\n/g, ' ')
  if (!text) return ''
  const fence = backticksAround(text)
  const space = /^`|`$|^ .* $/.test(text) ? ' ' : ''
  return fence + space + text + space + fence
}

function convertImage(element: HTMLElement): string {
  const alt = escapeMarkdownText(element.getAttribute('alt') ?? '')
  const url = safeMarkdownUrl(element.getAttribute('src'))
  return url ? `![${alt}](${url})` : alt
}

function convertLink(element: HTMLElement, marks: OpenMarks): string {
  const content = convertNodes(element, marks)
  const url = safeMarkdownUrl(element.getAttribute('href'))
  // A link holds no paragraphs: cards of web pages stay as their text.
  if (!url || content.includes('\n\n')) return content
  const title = element.title.trim().replace(/\s+/g, ' ').replace(/["\\]/g, '\\$&')
  return `[${content.trim() || escapeMarkdownText(element.getAttribute('href')!.trim())}](${url}${title && ` "${title}"`})`
}

function convertList(element: HTMLElement, name: string, marks: OpenMarks): string {
  const first = Number.parseInt(element.getAttribute('start') ?? '', 10)
  const items = [...element.children].filter((child) => child.localName === 'li')
  const lines = items.map((item, index) => {
    const marker = name === 'ul' ? '- ' : `${(Number.isNaN(first) ? 1 : first) + index}. `
    // A box of a nested list belongs to the item there.
    const box = [...item.querySelectorAll<HTMLInputElement>('input[type="checkbox"]')].find(
      (one) => one.closest('li') === item,
    )
    const task = box ? (box.checked || box.hasAttribute('checked') ? '[x] ' : '[ ] ') : ''
    const content = convertNodes(item, marks)
      .trim()
      .replace(/\n{3,}/g, '\n\n')
      .replaceAll('\n', '\n    ')
    return marker + task + content
  })
  return markdownBlock(lines.join('\n'))
}

function alignmentOf(cell: HTMLElement): string {
  const align = (cell.style.textAlign || cell.getAttribute('align') || '').toLowerCase()
  return { center: ':---:', right: '---:', left: ':---' }[align] ?? '---'
}

function convertTable(table: HTMLElement, marks: OpenMarks): string {
  const rows = [...table.querySelectorAll('tr')].filter((row) => row.closest('table') === table)
  const cells = rows.map((row) => [...row.cells])
  const width = Math.max(0, ...cells.map((row) => row.length))
  if (!width) return ''
  const written = (row: string[]) => `| ${Array.from({ length: width }, (_, index) => row[index] ?? '').join(' | ')} |`
  const lines = cells.map((row) =>
    written(
      row.map((cell) =>
        convertNodes(cell, marks)
          .trim()
          .replace(/(?<!\s)\s*\n\s*/g, '<br>')
          .replaceAll('|', '\\|'),
      ),
    ),
  )
  const alignment = Array.from({ length: width }, (_, index) =>
    cells[0]![index] ? alignmentOf(cells[0]![index]) : '---',
  )
  return markdownBlock([lines[0], written(alignment), ...lines.slice(1)].join('\n'))
}

function convertNode(node: Node, marks: OpenMarks): string {
  if (node.nodeType === Node.TEXT_NODE) return escapeMarkdownText((node.nodeValue ?? '').replace(/\s+/g, ' '))
  if (node.nodeType !== Node.ELEMENT_NODE) return ''
  const element = node as HTMLElement
  const name = element.localName
  if (dropped.has(name)) return ''
  switch (name) {
    case 'pre':
      return convertPre(element)
    case 'code':
      return convertCode(element)
    case 'br':
      return '  \n'
    case 'hr':
      return '\n\n---\n\n'
    case 'img':
      return convertImage(element)
    case 'ul':
    case 'ol':
      return convertList(element, name, marks)
    case 'table':
      return convertTable(element, marks)
    case 'blockquote':
      return markdownBlock(
        convertNodes(element, marks)
          .trim()
          .replace(/\n{3,}/g, '\n\n')
          .replace(/^/gm, '> '),
      )
    case 'a':
      return convertLink(element, marks)
    case 'math': {
      const tex = texOf(element)
      if (!tex) break
      return element.getAttribute('display') === 'block' ? markdownBlock(`$$${tex}$$`) : `$${tex}$`
    }
  }
  if (/^h[1-6]$/.test(name)) {
    const title = convertNodes(element, marks)
      .trim()
      .replace(/(?<!\s)\s*\n\s*/g, ' ')
    return title && markdownBlock(`${'#'.repeat(Number(name[1]))} ${title}`)
  }
  const own = marksOf(element, name).filter((mark) => mark.startsWith('<') || !marks.includes(mark))
  const content = wrapIn(own, convertNodes(element, [...marks, ...own]))
  return blocks.has(name) ? markdownBlock(content) : content
}

const convertNodes = (parent: Node, marks: OpenMarks): string =>
  [...parent.childNodes].map((node) => convertNode(node, marks)).join('')

/** HTML of web pages and office programs as Markdown; nothing in it runs or loads. */
export function htmlToMarkdown(html: string): string {
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  tidyFormulas(body)
  return convertNodes(body, [])
    .replace(/^[^\S\n]+$/gm, '')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
    .replaceAll(codeLine, '')
}
