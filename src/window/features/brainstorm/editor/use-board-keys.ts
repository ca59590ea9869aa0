import { useEffect, useEffectEvent } from 'react'
import type { BoardEditor } from './board-editor.ts'

/** The keys work while the focus is in the board or on nothing: elsewhere nobody means the selected card. */
export function useBoardKeys(editor: BoardEditor, isFocusedPane: boolean): void {
  const press = useEffectEvent((event: KeyboardEvent) => {
    if (event.key === ' ') editor.holdSpace(true)
    const { target } = event
    if (event.defaultPrevented || editor.isWriting(target) || !(target instanceof Element)) return
    const isInside = editor.camera.element?.parentElement?.contains(target)
    if (!isInside && !(isFocusedPane && target === document.body)) return
    if (editor.pressKey(event)) event.preventDefault()
  })
  useEffect(() => {
    const stop = new AbortController()
    const options = { signal: stop.signal }
    const release = () => editor.holdSpace(false)
    addEventListener('keydown', press, options)
    addEventListener('keyup', (event) => event.key === ' ' && release(), options)
    addEventListener('blur', release, options)
    return () => stop.abort()
  }, [editor])
}
