import { getNativePlugin, hapticLight, isNativeMobile } from './platform.ts'
import { findAppBridge } from '../runtime/bridge.ts'

interface PhoneClipboard {
  write?(content: { string: string }): Promise<unknown>
  read?(): Promise<{ value?: string } | undefined>
}

const pageClipboard = () => (typeof navigator === 'undefined' ? undefined : navigator.clipboard)
const phoneReader = () =>
  [getNativePlugin<PhoneClipboard>('YorvClipboard'), getNativePlugin<PhoneClipboard>('Clipboard')].find(
    (plugin) => plugin?.read,
  )

const copyListeners = new Set<(text: string) => void>()

/** Calls the listener before the page copies a text without a `copy` event. */
export function onCopyToClipboard(listener: (text: string) => void): () => void {
  copyListeners.add(listener)
  return () => void copyListeners.delete(listener)
}

export async function copyToClipboard(text: string): Promise<boolean> {
  try {
    for (const listener of copyListeners) listener(text)
    const bridge = findAppBridge()
    const phone = isNativeMobile() ? getNativePlugin<PhoneClipboard>('Clipboard') : undefined
    if (phone?.write) {
      await phone.write({ string: text })
      void hapticLight()
    } else if (bridge?.clipboardWriteText) {
      // In a browser of the user only the page itself can copy.
      await bridge.clipboardWriteText(text).catch(() => pageClipboard()!.writeText(text))
    } else if (pageClipboard()) await pageClipboard()!.writeText(text)
    else throw new Error('Clipboard API unavailable')
    return true
  } catch (error) {
    console.warn('[clipboard] copy failed:', error)
    return false
  }
}

/** Empty when there is no text, or none can be read. */
export async function readClipboard(): Promise<string> {
  try {
    const phone = isNativeMobile() ? phoneReader() : undefined
    if (phone) return (await phone.read!())?.value ?? ''
    const bridge = findAppBridge()
    if (bridge?.clipboardReadText) return await bridge.clipboardReadText()
    return (await pageClipboard()?.readText()) ?? ''
  } catch (error) {
    console.warn('[clipboard] read failed:', error)
    return ''
  }
}

/** Whether the platform itself reads the clipboard, which needs no permission of the page. */
export const canReadClipboard = (): boolean =>
  isNativeMobile() ? phoneReader() !== undefined : findAppBridge()?.clipboardReadText !== undefined
