import { shell } from '#core/runtime/index.ts'

/** Never rejects. */
export async function copyToClipboard(text: string): Promise<boolean> {
  try {
    await shell.copyText(text)
    return true
  } catch (error) {
    console.error('[clipboard] copy failed:', error)
    return false
  }
}

/** Sends nothing until there is something that sends. */
export function trackEvent(_name: string, _properties?: Record<string, unknown>) {}
