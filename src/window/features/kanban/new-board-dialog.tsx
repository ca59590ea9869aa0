import { useEffect, useRef, useState } from 'react'
import { kanbanController } from '#core/kanban/index.ts'
import { Button, Dialog, TextField } from '#core/ui/index.ts'
import { ColorSwatches } from './color-swatches.tsx'
import styles from './kanban.module.css'

/** There again when the user comes back from something else. */
let typedName = ''

export function NewBoardDialog({ onClose, onCreated }: { onClose(): void; onCreated(path: string): void }) {
  const [name, setName] = useState(typedName)
  const [color, setColor] = useState('blue')
  const [isRunning, setRunning] = useState(false)
  const [error, setError] = useState<string>()
  const field = useRef<HTMLInputElement>(null)
  useEffect(() => field.current?.select(), [])
  const canCreate = name.trim() !== '' && !isRunning

  function write(text: string) {
    typedName = text
    setName(text)
  }

  async function create() {
    if (!canCreate) return
    setRunning(true)
    setError(undefined)
    const { filePath, error: reason } = await kanbanController.createBoard(name, color)
    setRunning(false)
    if (!filePath) return setError(reason ?? 'The board could not be created.')
    typedName = ''
    kanbanController.boardCreated(color)
    onClose()
    onCreated(filePath)
  }

  return (
    <Dialog
      givesWay
      title="Create New Board"
      onClose={onClose}
      footer={
        <>
          <Button kind="plain" onClick={onClose}>
            Cancel
          </Button>
          <Button kind="main" disabled={!canCreate} onClick={() => void create()}>
            {isRunning ? 'Creating...' : 'Create'}
          </Button>
        </>
      }
    >
      <div className={styles.form}>
        <span aria-hidden>Board Name</span>
        <TextField
          ref={field}
          label="Board Name"
          placeholder="e.g., Project Alpha"
          value={name}
          onChange={write}
          error={error}
          onKeyDown={(event) => event.key === 'Enter' && !event.nativeEvent.isComposing && void create()}
        />
        <span aria-hidden>Color</span>
        <ColorSwatches color={color} onChoose={setColor} />
      </div>
    </Dialog>
  )
}
