import { useEffect, useEffectEvent } from 'react'
import { getNativePlugin, hapticLight, isNativeMobile } from '../platform/platform.ts'

/** What the phone's back button closes, newest last. */
const handlers: (() => void)[] = []

/** While `active`, the phone's back button runs the handler, which closes what it belongs to. */
export function useBackHandler(active: boolean, handler: () => void): void {
  const run = useEffectEvent(handler)
  useEffect(() => {
    if (!active) return
    const own = () => run()
    handlers.push(own)
    return () => void handlers.splice(handlers.lastIndexOf(own), 1)
  }, [active])
}

/** Returns whether there was anything to close. */
function runTopBackHandler(): boolean {
  const newest = handlers.at(-1)
  if (!newest) return false
  void hapticLight()
  newest()
  return true
}

interface PhoneApp {
  addListener(event: 'backButton', listener: () => void): Promise<{ remove(): unknown }>
  exitApp(): unknown
}

export function listenPhoneBackButton(fallback: () => void): () => void {
  const app = isNativeMobile() ? getNativePlugin<PhoneApp>('App') : undefined
  if (!app) return () => {}
  const listener = app.addListener('backButton', () => {
    if (!runTopBackHandler()) fallback()
  })
  return () => void listener.then((added) => added.remove())
}

export const exitPhoneApp = (): void => void getNativePlugin<PhoneApp>('App')?.exitApp()
