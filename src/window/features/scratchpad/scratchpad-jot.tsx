import { NotebookPen } from 'lucide-react'
import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState, type KeyboardEvent } from 'react'
import { captureShown, onCaptureLeft } from '#core/registry/capture-shown.ts'
import { useViewLoads } from '#core/focus/typed-ahead.ts'
import { CaptureFrame } from '#core/ui/parts/capture-frame.tsx'
import { scratchpadController } from './scratchpad-controller.ts'

function Jot({ showing }: { showing: number }) {
  const [text, setText] = useState('')
  const [hasFailed, setFailed] = useState(false)
  const isSaving = useRef(false)
  const field = useRef<HTMLTextAreaElement>(null)

  function empty() {
    setText('')
    setFailed(false)
  }
  // Emptied when it is left: the window says that it is shown a moment after it takes the first keys.
  const leave = useEffectEvent(() => isSaving.current || hasFailed || empty())
  useEffect(() => onCaptureLeft(() => leave()), [])
  useLayoutEffect(() => field.current?.focus(), [showing])

  /** Emptied first: what is stored must not be there to be saved again, and the next showing may take keys at once. */
  function hide() {
    empty()
    return scratchpadController.hideJot()
  }

  async function save() {
    const jotted = text.trim()
    if (!jotted || isSaving.current) return
    isSaving.current = true
    try {
      // What could not be saved stays, to be tried again.
      const isStored = Boolean(await scratchpadController.create(jotted))
      setFailed(!isStored)
      if (isStored) await hide()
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
      void hide()
    } else if (event.key === 'Enter' && !event.shiftKey) {
      event.preventDefault()
      void save()
    }
  }

  return (
    <CaptureFrame
      icon={NotebookPen}
      title="Jot"
      hint={hasFailed ? 'Could not be saved - Enter to try again' : 'Enter to save - Esc to dismiss'}
    >
      <textarea
        ref={field}
        dir="auto"
        aria-label="Jot"
        placeholder="Jot something down..."
        value={text}
        onChange={(event) => setText(event.target.value)}
        onKeyDown={onKeyDown}
      />
    </CaptureFrame>
  )
}

/** The page of the small window into which one thought is typed. Each time it is shown it starts empty. */
export default function ScratchpadJot() {
  const { times } = captureShown()
  useViewLoads(!times)
  return times > 0 && <Jot showing={times} />
}
