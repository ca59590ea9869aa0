import type { XDisplay } from './x-display.ts'

const patience = 1000

/** Requests a selection in one format and reads it. Returns undefined if no program answers in time. */
export async function askSelection<Answer>(
  { X, root, on }: XDisplay,
  selection: number,
  target: number,
  read: (window: number) => Promise<Answer>,
): Promise<Answer | undefined> {
  const window = X.AllocID()
  X.CreateWindow(window, root, -10, -10, 1, 1, 0, 0, 0, 0, {})
  let stopListening = () => {}
  let timer: NodeJS.Timeout | undefined
  const isAnswered = await new Promise<boolean>((resolve) => {
    stopListening = on((event) => {
      if (event.name === 'SelectionNotify' && event.requestor === window) resolve(true)
    })
    timer = setTimeout(resolve, patience, false)
    X.ConvertSelection(window, selection, target, target, 0)
  })
  clearTimeout(timer)
  stopListening()
  const answer = isAnswered ? await read(window) : undefined
  X.DestroyWindow(window)
  return answer
}
