/** Matches a bullet or number, and the spaces that align the text after it. */
const marker = /^\s*(?:(\d{1,3})[.)]|[a-z]{1,4}[.)]|[^\p{L}\p{N}\s]|o)(?=\s*\u00A0)\s+/iu

const levelWidth = { pt: 36, px: 48, in: 0.5, cm: 1.27 }

function levelOf(paragraph: HTMLElement): number {
  const named = /mso-list:[^;]*level(\d)/.exec(paragraph.getAttribute('style') ?? '')
  if (named) return Number(named[1])
  const [, width = '', unit = ''] = /^([\d.]+)(pt|px|in|cm)$/.exec(paragraph.style.marginLeft) ?? []
  return unit ? Math.max(1, Math.round(Number(width) / levelWidth[unit as keyof typeof levelWidth])) : 1
}

function removeStart(paragraph: HTMLElement, length: number): void {
  const range = paragraph.ownerDocument.createRange()
  const texts = paragraph.ownerDocument.createTreeWalker(paragraph, NodeFilter.SHOW_TEXT)
  let left = length
  while (left > 0 && texts.nextNode()) {
    const { length: size } = texts.currentNode as Text
    range.setStart(texts.currentNode, 0)
    range.setEnd(texts.currentNode, Math.min(left, size))
    range.deleteContents()
    left -= size
  }
}

/**
 * Word processors and their mails write lists as paragraphs that begin with a bullet. This converts them to real lists.
 */
export function makeOfficeLists(body: HTMLElement): void {
  let lists: HTMLElement[] = []
  for (const paragraph of body.querySelectorAll<HTMLElement>('p[class^="MsoList"], p[style*="mso-list:"]')) {
    const [found, number] = marker.exec(paragraph.textContent) ?? []
    if (!found) continue
    const name = /[.)]\s*$/.test(found) ? 'ol' : 'ul'
    const level = levelOf(paragraph)
    if (paragraph.previousElementSibling !== lists[0]) lists = []
    lists = lists.slice(0, level)
    if (lists.length === level && lists.at(-1)!.localName !== name) lists.pop()
    while (lists.length < level) {
      const list = body.ownerDocument.createElement(name)
      if (number) list.setAttribute('start', number)
      if (lists.length) lists.at(-1)!.append(list)
      else paragraph.before(list)
      lists.push(list)
    }
    removeStart(paragraph, found.length)
    const item = body.ownerDocument.createElement('li')
    item.append(...paragraph.childNodes)
    lists.at(-1)!.append(item)
    paragraph.remove()
  }
}
