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

let tellUse = (_text: string) => {}

/**
 * Calls the listener with each text that the page copies or pastes without an event. Libraries use the browser's
 * clipboard by themselves, as the whiteboard does and Vim's register "+".
 */
export function onClipboardUse(listener: (text: string) => void): void {
  tellUse = listener
  const clipboard = pageClipboard()
  if (!clipboard) return
  const [read, write] = [clipboard.readText.bind(clipboard), clipboard.writeText.bind(clipboard)]
  clipboard.readText = async () => {
    const text = await read()
    listener(text)
    return text
  }
  clipboard.writeText = (text) => {
    listener(text)
    return write(text)
  }
}

export async function copyToClipboard(text: string): Promise<boolean> {
  try {
    tellUse(text)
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

async function readText(): Promise<string> {
  const phone = isNativeMobile() ? phoneReader() : undefined
  if (phone) return (await phone.read!())?.value ?? ''
  const bridge = findAppBridge()
  if (bridge?.clipboardReadText) return bridge.clipboardReadText()
  return (await pageClipboard()?.readText()) ?? ''
}

/** Empty when there is no text, or none can be read. */
export async function readClipboard(): Promise<string> {
  try {
    const text = await readText()
    tellUse(text)
    return text
  } catch (error) {
    console.warn('[clipboard] read failed:', error)
    return ''
  }
}

/** Whether the platform itself reads the clipboard, which needs no permission of the page. */
export const canReadClipboard = (): boolean =>
  isNativeMobile() ? phoneReader() !== undefined : findAppBridge()?.clipboardReadText !== undefined
