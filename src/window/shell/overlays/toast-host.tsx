import { useEffect } from 'react'
import { uiStore, type Toast } from '#core/workspace/index.ts'
import { showMessage } from '#core/ui/parts/toast.tsx'

/** Shows the current message. A new one replaces it, and it stays while the pointer is on it. */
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
    // Also show a message that was set before this component was mounted.
    show(uiStore.getState().toast)
    return uiStore.subscribe(({ toast }, before) => toast !== before.toast && show(toast))
  }, [])
  return null
}
