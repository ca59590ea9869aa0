import { useEffect } from 'react'
import { openOverlays } from '#core/registry/overlays.ts'
import { uiStore, type Toast } from '#core/workspace/index.ts'
import { showMessage } from '#core/ui/parts/toast.tsx'

/** Shows each message of the store. */
export function ToastHost() {
  useEffect(() => {
    const show = ({ message, type, action }: Toast) => {
      const run = () => {
        action?.onPress()
        uiStore.getState().clearToast()
      }
      showMessage(type, message, action && { label: action.label, run })
    }
    // Slides would cover a message until it is gone.
    let waiting: Toast[] = []
    const take = (toast: Toast | null) => {
      if (!toast) return
      if (openOverlays.getState().presentation) waiting.push(toast)
      else show(toast)
    }
    const stopWaiting = openOverlays.subscribe(({ presentation }) => {
      if (presentation) return
      waiting.forEach(show)
      waiting = []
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
