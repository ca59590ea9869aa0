import type { MathExpression } from './math-renderer.ts'

const mostKept = 3000
const failedMark = 'data-mjx-error'

/** Markup by expression. An edit then costs no more than the expressions it changed. */
const typeset = new Map<string, string>()

interface Waiting {
  expression: MathExpression
  resolve: (markup: string) => void
  reject: (error: unknown) => void
}
let waiting: Waiting[] = []

const keyOf = ({ source, display }: MathExpression) => (display ? '$$' : '$') + source

async function renderWaiting() {
  const batch = waiting
  waiting = []
  try {
    const { renderMathBatch } = await import('./math-renderer.ts')
    const outputs = await renderMathBatch(batch.map(({ expression }) => expression))
    batch.forEach(({ expression, resolve }, index) => {
      const markup = outputs[index] ?? ''
      // A command that is missing now may be defined by another expression later.
      if (!markup.includes(failedMark)) typeset.set(keyOf(expression), markup)
      resolve(markup)
    })
    for (const key of typeset.keys()) {
      if (typeset.size <= mostKept) break
      typeset.delete(key)
    }
  } catch (error) {
    for (const { reject } of batch) reject(error)
  }
}

/** The markup when it is known already. */
export const knownMath = (expression: MathExpression): string | undefined => typeset.get(keyOf(expression))

/** All that is asked for at once is typeset together, by a module that is loaded when the first math shows. */
export function typesetMath(expression: MathExpression): Promise<string> {
  const known = knownMath(expression)
  if (known !== undefined) return Promise.resolve(known)
  return new Promise((resolve, reject) => {
    if (!waiting.length) queueMicrotask(() => void renderWaiting())
    waiting.push({ expression, resolve, reject })
  })
}

export const mathFailure = 'Unable to render this expression'
