import { HeldTexts } from './held-texts.ts'

const TAG = /<%(-?)([#*]?)([^]*?)(-?)%>/g

export const hasTemplaterSyntax = (text: string): boolean => text.includes('<%')

/** Makes of a template the body of an async function, which writes by `__emit`. */
export function compileTemplate(text: string, held = new HeldTexts()): { body: string } {
  const lines: string[] = []
  let at = 0
  let isTrimmed = false
  const addText = (end: number, trimsEnd: boolean) => {
    let part = text.slice(at, end)
    if (isTrimmed) part = part.replace(/^\n?[ \t]*/, '')
    if (trimsEnd) part = part.trimEnd()
    if (part) lines.push(`__emit(${JSON.stringify(held.restore(part))});`)
  }
  for (const { index, 0: tag, 1: trimLeft, 2: kind, 3: inner, 4: trimRight } of text
    .slice(0, text.lastIndexOf('%>') + 2)
    .matchAll(TAG)) {
    addText(index, trimLeft !== '')
    const code = held.restoreInCode(inner!.trim())
    if (kind === '*') lines.push(code)
    // The line break ends a comment behind the expression.
    else if (kind !== '#') lines.push(`__emit((${code}\n));`)
    at = index + tag.length
    isTrimmed = trimRight !== ''
  }
  addText(text.length, false)
  return { body: lines.join('\n') }
}
