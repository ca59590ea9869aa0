import { useEffect, useState } from 'react'
import { PATH_EVENT, type PathRequest } from '#shared/channels/protocol.ts'
import { lazyComponent } from '../registry/lazy-component.ts'

// Loaded only when needed, since most desktops have dialogs of their own.
const { View: PathPicker } = lazyComponent(() => import('./parts/path-picker.tsx'))

/** Draws the main process's question for a path. One that comes while another is open counts as cancelled. */
export function PathPickerLayer() {
  const [request, setRequest] = useState<PathRequest | null>(null)
  useEffect(() => {
    const take = (event: Event) => {
      const { detail } = event as CustomEvent<PathRequest>
      if (request) detail.answer(null)
      else setRequest(detail)
    }
    addEventListener(PATH_EVENT, take)
    return () => removeEventListener(PATH_EVENT, take)
  }, [request])
  if (!request) return null
  const answer = (path: string | null) => {
    setRequest(null)
    request.answer(path)
  }
  return <PathPicker {...request} answer={answer} />
}
