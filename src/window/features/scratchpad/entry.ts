import { NotebookPen } from 'lucide-react'
import { registerCommand } from '#core/registry/commands.ts'
import { openOverlays, overlays, toggleOverlay } from '#core/registry/overlays.ts'
import { windowPages } from '#core/registry/views.ts'

declare module '#core/registry/overlays.ts' {
  interface Overlays {
    scratchpad: object
  }
}

async function loadScratchpad() {
  const { unsavedJot } = await import('./unsaved-jot.ts')
  await unsavedJot.load('jot', { isFor: 'all vaults' })
  return import('./scratchpad.tsx')
}

overlays.add({ id: 'scratchpad', isInWorkspace: true, load: loadScratchpad })
windowPages.add({ id: 'scratchpad-jot', load: () => import('./scratchpad-jot.tsx') })

registerCommand({
  id: 'toggle-scratchpad',
  title: 'Toggle Scratchpad',
  icon: NotebookPen,
  shortcut: 'shortcuts.toggleScratchpad',
  menu: {
    label: 'Jot',
    action: 'jot',
    pulse: 'scratchpad',
    useIsActive: () => openOverlays((state) => state.scratchpad !== undefined),
  },
  run: () => toggleOverlay('scratchpad'),
})
