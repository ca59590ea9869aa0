const PARAGRAPH = '<p class="mb-2">'
const HEADING_MARKS = ['#', '##', '###']
const BLOCK_MARK = '__YORVCB__'

const escapeText = (text: string) => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')

/**
 * An answer as HTML, also while it is still coming. The text is escaped first, so that markup in it stays text.
 * The rules run in this order over all of it; only code blocks are kept away from them.
 */
export function renderAskBrainAnswer(answer: string | null | undefined): string {
  if (!answer) return ''
  const blocks: string[] = []
  let html = escapeText(answer).replace(/```\w*(?!\w)\n?([\s\S]*?)```/g, (_run, code: string) => {
    blocks.push(`<pre><code>${code.replace(/(?<!\n)\n+$/, '')}</code></pre>`)
    return `${BLOCK_MARK}${blocks.length - 1}__`
  })
  for (const marks of HEADING_MARKS.toReversed())
    html = html.replace(new RegExp(`^${marks} (.+)$`, 'gm'), `<h${marks.length}>$1</h${marks.length}>`)
  html = html
    .replace(/\*\*([^*]+)\*\*/g, '<strong>$1</strong>')
    .replace(/(^|\W)\*([^*\n]+)\*/g, '$1<em>$2</em>')
    .replace(/\[(S\d+)\]/g, '<span class="ask-brain-citation">$1</span>')
    .replace(/`([^`]+)`/g, '<code>$1</code>')
    .replace(/\[([^\]]{1,1000})\]\(((?:https?:\/\/|mailto:)[^)\s]+)\)/g, (link: string, label: string, url: string) => {
      // A code block would come back inside the address.
      if (url.includes(BLOCK_MARK)) return link
      const address = url.replaceAll('"', '&quot;')
      return `<a href="${address}" target="_blank" rel="noopener noreferrer">${label}</a>`
    })
    .replace(/^- (.+)$/gm, '<li>$1</li>')
    // Without a list around them, and with other lines between them, items have to know their number.
    .replace(/^(\d+)\. (.+)$/gm, '<li class="numbered" value="$1">$2</li>')
    .replace(/<\/li>\n(?=<li)/g, '</li>')
    .replaceAll('\n\n', `</p>${PARAGRAPH}`)
    .replaceAll('\n', '<br>')
  if (!/^(?:<h[123]>|<li|__YORVCB__)/.test(html)) html = `${PARAGRAPH}${html}</p>`
  return html
    .replaceAll(`${PARAGRAPH}</p>`, '')
    .replace(/__YORVCB__(\d+)__/g, (mark, index: string) => blocks[Number(index)] ?? mark)
}
