/** True for the second press of a double click. By then, something else may stand where the first one was. */
export const isSecondPress = ({ detail }: Pick<UIEvent, 'detail'>): boolean => detail > 1

/** To be called when something else takes the place of what was pressed, such as the next row of a list. */
export function dropSecondPress(): void {
  const stop = new AbortController()
  const follow = (event: MouseEvent) => {
    if (isSecondPress(event)) {
      event.preventDefault()
      event.stopPropagation()
    } else if (event.type === 'mousedown') stop.abort()
  }
  for (const name of ['mousedown', 'mouseup', 'click', 'dblclick'] as const)
    addEventListener(name, follow, { capture: true, signal: stop.signal })
}
