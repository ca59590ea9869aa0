import { NotebookPen } from 'lucide-react'
import { registerCommand } from '#core/registry/commands.ts'
import { registerScreen } from '#core/registry/screens.ts'
import { registerWindowService } from '#core/registry/window-services.ts'
import { scratchpadController } from '#core/services/scratchpad/scratchpad-controller.ts'
import { scratchpadStore } from '#core/services/scratchpad/scratchpad-store.ts'

const RELOAD_PAUSE = 100

registerScreen('scratchpad', async () => ({ default: (await import('./scratchpad.tsx')).Scratchpad }))

registerCommand({
  id: 'toggle-scratchpad',
  title: 'Toggle Scratchpad',
  icon: NotebookPen,
  shortcut: 'shortcuts.toggleScratchpad',
  menu: {
    label: 'Jot',
    action: 'jot',
    pulse: 'scratchpad',
    useIsActive: () => scratchpadStore((state) => state.scratchpad.isOpen),
  },
  run: () => scratchpadController.toggle(),
})

// Other windows write entries, too.
registerWindowService(() => {
  let timer: ReturnType<typeof setTimeout> | undefined
  const remove = scratchpadController.onChanged(() => {
    clearTimeout(timer)
    timer = setTimeout(() => void scratchpadController.load(), RELOAD_PAUSE)
  })
  return () => {
    clearTimeout(timer)
    remove()
  }
})
