import { Minus, Square, X } from 'lucide-react'
import { shell } from '#core/runtime/index.ts'
import { openEditors } from '#core/services/open-editors.ts'
import { ask, Icon } from '#core/ui/index.ts'

/** Text that could not be saved holds the window open, unless the user lets it go. */
async function closeWindow() {
  const lost = await openEditors.flush()
  const question = {
    title: 'Close without saving?',
    text: 'The last changes could not be written to the disk. They are lost when the window closes.',
    action: 'Close anyway',
    danger: true,
  }
  if (lost.length === 0 || (await ask(question))) await shell.close()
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
