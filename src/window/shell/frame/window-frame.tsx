import { Minus, Square, X } from 'lucide-react'
import { shellController as shell } from '#core/controllers/index.ts'
import { ask, Icon } from '#core/ui/index.ts'
import { saveAll } from '../boot/commands.ts'

/** Text that could not be saved holds the window open, unless the user lets it go. */
async function closeWindow() {
  const question = {
    title: 'Close without saving?',
    text: 'The last changes could not be written to the disk. They are lost when the window closes.',
    action: 'Close anyway',
    danger: true,
  }
  if ((await saveAll()) || (await ask(question))) await shell.close()
}

export const WindowButtons = () => (
  <div className="window-buttons">
    <button type="button" aria-label="Minimize" onClick={() => void shell.minimize()}>
      <Icon of={Minus} />
    </button>
    <button type="button" aria-label="Maximize" onClick={() => void shell.maximize()}>
      <Icon of={Square} />
    </button>
    <button type="button" aria-label="Close" className="close" onClick={() => void closeWindow()}>
      <Icon of={X} />
    </button>
  </div>
)
