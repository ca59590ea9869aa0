import type { Desktop } from '../types.ts'
import type { Page } from './page.ts'
import { isMarkedSecret } from './secret-mark.ts'
import type { XDisplay } from './x-display.ts'

/** Text goes by a page that nobody sees and that always believes to have the focus, which browsers ask for. */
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
