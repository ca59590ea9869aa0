import { useEffect } from 'react'
import { uiStore, type Toast } from '#core/workspace/index.ts'
import { showMessage } from '#core/ui/parts/toast.tsx'

/** Shows the one message of the workspace; a new one takes its place. It waits while the pointer is on it. */
export function ToastHost() {
  useEffect(() => {
    let remove: (() => void) | undefined
    const show = (toast: Toast | null) => {
      if (!toast) return
      const { message, type, action } = toast
      const run = () => {
        action?.onPress()
        uiStore.getState().clearToast()
      }
      remove?.()
      remove = showMessage(type, message, action && { label: action.label, run })
    }
    // What went wrong while the window was starting is said, too.
    show(uiStore.getState().toast)
    return uiStore.subscribe(({ toast }, before) => toast !== before.toast && show(toast))
  }, [])
  return null
}
