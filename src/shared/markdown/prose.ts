/** Tests for callers that look for plain mentions in a note's text. */

const TAG_START = /<\/?[a-z]/i
const STAMP = /\bcreated:\d{4}-\d{2}-\d{2}T/
// Found from its closing end: searched for from each "[", a line of nothing else would take minutes.
const LINK_DEFINITION = /\](?<=\[[^\]]+\]):\s+\S/

function holdsHtmlTag(text: string): boolean {
  const start = text.search(TAG_START)
  return start !== -1 && text.includes('>', start)
}

/** Whether a line is part of the note's structure, and no sentence. Names in such lines don't count as mentions. */
export function isStructuralLine(line: string): boolean {
  const text = line.trim()
  return (
    text === '' ||
    /@task:[A-Za-z0-9]/.test(text) ||
    STAMP.test(text) ||
    LINK_DEFINITION.test(text) ||
    (text.startsWith('<') && holdsHtmlTag(text))
  )
}

/** The marks that inline code is open with after one more: only the same ones close it. */
export function codeMarksAfter(open: string, marks: string): string {
  if (!open) return marks
  return open === marks ? '' : open
}

/** True when the position lies in inline code. */
export function isInsideBackticks(line: string, position: number): boolean {
  let open = ''
  for (const { 0: marks, index } of line.matchAll(/``?/g)) {
    if (index >= position) break
    open = codeMarksAfter(open, marks)
  }
  return open !== ''
}
