import { useEffect } from 'react'
import { openOverlays } from '#core/registry/overlays.ts'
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
    // Slides would cover a message until it is gone.
    let waiting: Toast | null = null
    const take = (toast: Toast | null) => {
      if (openOverlays.getState().presentation) waiting = toast ?? waiting
      else show(toast)
    }
    const stopWaiting = openOverlays.subscribe(({ presentation }) => {
      if (presentation) return
      show(waiting)
      waiting = null
    })
    // Also show a message that was set before this component was mounted.
    take(uiStore.getState().toast)
    const stopTaking = uiStore.subscribe(({ toast }, before) => toast !== before.toast && take(toast))
    return () => {
      stopWaiting()
      stopTaking()
    }
  }, [])
  return null
}
