import { NotebookPen } from 'lucide-react'
import { useEffect, useRef, useState, type KeyboardEvent } from 'react'
import { captureShown } from '#core/registry/capture-shown.ts'
import { scratchpadController } from '#core/services/scratchpad/scratchpad-controller.ts'
import { Icon } from '#core/ui/index.ts'
import './jot.css'

function Jot() {
  const [text, setText] = useState('')
  const isSaving = useRef(false)
  const field = useRef<HTMLTextAreaElement>(null)

  useEffect(() => {
    const timer = setTimeout(() => field.current?.focus(), 50)
    return () => clearTimeout(timer)
  }, [])

  async function save() {
    const jotted = text.trim()
    if (!jotted || isSaving.current) return
    isSaving.current = true
    try {
      // What could not be saved stays, to be tried again.
      if (!(await scratchpadController.create(jotted))) return
      setText('')
      await scratchpadController.hideJot()
    } catch (error) {
      console.error('[ScratchpadJot] Failed to save:', error)
    } finally {
      isSaving.current = false
    }
  }

  function onKeyDown(event: KeyboardEvent) {
    if (event.nativeEvent.isComposing) return
    if (event.key === 'Escape') {
      event.preventDefault()
      void scratchpadController.hideJot()
    } else if (event.key === 'Enter' && !event.shiftKey) {
      event.preventDefault()
      void save()
    }
  }

  return (
    <div className="jot">
      <header data-drag-region>
        <Icon of={NotebookPen} />
        <b>Jot</b>
        <span>Enter to save - Esc to dismiss</span>
      </header>
      <textarea
        ref={field}
        dir="auto"
        aria-label="Jot"
        placeholder="Jot something down..."
        value={text}
        onChange={(event) => setText(event.target.value)}
        onKeyDown={onKeyDown}
      />
    </div>
  )
}

/** The page of the small window into which one thought is typed. Each time it is shown it starts empty. */
export default function ScratchpadJot() {
  const { times } = captureShown()
  return times > 0 && <Jot key={times} />
}
