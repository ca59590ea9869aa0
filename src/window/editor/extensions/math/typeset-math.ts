import type { EditorView } from '@codemirror/view'
import type { MathExpression } from './math-renderer.ts'

const mostKept = 3000
const failedMark = 'data-mjx-error'

/**
 * Drawn formulas by their expression, ready to be copied. After an edit, only the changed expressions have to be drawn.
 */
const typeset = new Map<string, DocumentFragment>()

interface Waiting {
  expression: MathExpression
  resolve: (drawn: DocumentFragment) => void
  reject: (error: unknown) => void
}
let waiting: Waiting[] = []

const keyOf = ({ source, display }: MathExpression) => (display ? '$$' : '$') + source

async function typesetMathBatch() {
  const batch = waiting
  waiting = []
  try {
    const { renderMathBatch } = await import('./math-renderer.ts')
    const outputs = await renderMathBatch(batch.map(({ expression }) => expression))
    batch.forEach(({ expression, resolve }, index) => {
      const markup = outputs[index] ?? ''
      // A command that is missing now may be defined by another expression later.
      const drawn = document.createRange().createContextualFragment(markup)
      drawn.querySelector('svg')?.setAttribute('aria-label', expression.source)
      if (!markup.includes(failedMark)) typeset.set(keyOf(expression), drawn)
      resolve(drawn)
    })
    for (const key of typeset.keys()) {
      if (typeset.size <= mostKept) break
      typeset.delete(key)
    }
  } catch (error) {
    for (const { reject } of batch) reject(error)
  }
}

/**
 * Draws a formula. All formulas that are requested at once are drawn together, by a module that is loaded with the
 * first one.
 */
function typesetMath(expression: MathExpression): Promise<DocumentFragment> {
  return new Promise((resolve, reject) => {
    if (!waiting.length) queueMicrotask(() => void typesetMathBatch())
    waiting.push({ expression, resolve, reject })
  })
}

/** Puts an expression into an element: at once when it was shown before, else as soon as it is typeset. */
export async function showMath(element: Element, expression: MathExpression, view: EditorView): Promise<void> {
  const known = typeset.get(keyOf(expression))
  if (known) {
    element.replaceChildren(known.cloneNode(true))
    return
  }
  const drawn = await typesetMath(expression)
  const failure = drawn.querySelector(`[${failedMark}]`)?.getAttribute(failedMark)
  if (failure) {
    // Half a formula is read best as it was written.
    element.textContent = expression.source.trim()
    element.classList.add('cm-math-failed')
    element.setAttribute('title', failure)
    return
  }
  element.replaceChildren(drawn.cloneNode(true))
  if (element.isConnected) view.requestMeasure()
}

export const mathFailure = 'Unable to render this expression'
