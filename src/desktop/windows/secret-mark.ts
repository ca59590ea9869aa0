import type { XDisplay } from './x-display.ts'

const patience = 1000

/** Whether the copied text carries the mark by which password managers ask that nobody stores it. */
export async function isMarkedSecret({ X, root, atoms, on, numbers }: XDisplay): Promise<boolean> {
  const window = X.AllocID()
  X.CreateWindow(window, root, -10, -10, 1, 1, 0, 0, 0, 0, {})
  let stopListening = () => {}
  let timer: NodeJS.Timeout | undefined
  const isAnswered = await new Promise<boolean>((resolve) => {
    stopListening = on((event) => {
      if (event.name === 'SelectionNotify' && event.requestor === window) resolve(true)
    })
    timer = setTimeout(resolve, patience, false)
    X.ConvertSelection(window, atoms.CLIPBOARD, atoms.TARGETS, atoms.TARGETS, 0)
  })
  clearTimeout(timer)
  stopListening()
  // Of a program that is too busy to answer, nothing is known yet.
  const isSecret = !isAnswered || (await numbers(window, atoms.TARGETS)).includes(atoms['x-kde-passwordManagerHint'])
  X.DestroyWindow(window)
  return isSecret
}
