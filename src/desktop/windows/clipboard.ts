import type { Desktop } from '../types.ts'
import type { Page } from './page.ts'
import { isMarkedSecret } from './secret-mark.ts'
import type { XDisplay } from './x-display.ts'

/**
 * Copies and reads text through a hidden page that always acts as if it had the focus, since browsers require the focus
 * for this.
 */
export function createClipboard(service: () => Promise<Page>, display: XDisplay | null): Desktop['clipboard'] {
  const prepared = new WeakSet<Page>()
  const page = async () => {
    const ready = await service()
    if (!prepared.has(ready)) {
      prepared.add(ready)
      await ready.session.send('Emulation.setFocusEmulationEnabled', { enabled: true })
    }
    return ready
  }
  return {
    readText: async () => String(await (await page()).act('navigator.clipboard.readText()')),
    async writeText(text) {
      await (await page()).act(`navigator.clipboard.writeText(${JSON.stringify(text)})`)
    },
    holdsSecret: async () => display !== null && isMarkedSecret(display),
  }
}
