import { FileText, X, Zap } from 'lucide-react'
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { NoteRecord } from '#core/note-files/index.ts'
import { displayName } from '#core/note-files/note-titles.ts'
import { modKeyLabel } from '#core/platform/index.ts'
import { settingsStore, useThemeInfo } from '#core/settings/index.ts'
import { Button, Icon, IconButton, Keys, Segments, Spinner } from '#core/ui/index.ts'
import { CaptureHeader, isCovered } from '#core/ui/parts/capture-card.tsx'
import { appStore } from '#core/workspace/index.ts'
import { CaptureEditor, type CaptureEditorHandle } from '#editor/capture/capture-editor.tsx'
import { errorText } from '#shared/result.ts'
import { AppendTargetPicker } from './append-target-picker.tsx'
import { quickCaptureFacade } from './quick-capture-facade.ts'
import { unsavedCapture } from './unsaved-capture.ts'
import styles from './capture.module.css'

type CaptureMode = 'new' | 'append'

const MODES = [
  { value: 'new', label: 'New' },
  { value: 'append', label: 'Append' },
] as const

const PLAIN = { title: 'Quick Capture', new: 'Capture', append: 'Append', saving: 'Saving...' }
const ARCADE = { title: 'QUICK SAVE', new: 'SAVE GAME', append: 'APPEND', saving: 'SAVING...' }

/** The one that the user has chosen to begin with. */
export const defaultCaptureMode = (): CaptureMode =>
  settingsStore.getState().getSetting('files.quickCaptureMode') === 'append' ? 'append' : 'new'

interface CaptureFormProps {
  initialContent?: string
  initialMode: CaptureMode
  captureSource?: string
  /** The small window: there a change of the mode leaves the focus where it is. */
  isWholeWindow?: boolean
  onAppend?(): void
  onClose(): void
}

/** What was typed while this text was being saved. */
const writtenSince = (saved: string) => {
  const { text } = unsavedCapture
  return text.startsWith(saved) ? text.slice(saved.length).trimStart() : text
}

/** One thought, and where it goes: a new note of the inbox or the end of another one. */
export function CaptureForm(props: CaptureFormProps) {
  const { initialContent, initialMode, captureSource, isWholeWindow = false, onAppend, onClose } = props
  const words = useThemeInfo().isArcade ? ARCADE : PLAIN
  const [mode, setMode] = useState(initialMode)
  // The next thought begins below what was left, and not glued to it.
  const [initialText] = useState(
    () => initialContent || (unsavedCapture.isBlank ? '' : unsavedCapture.text.replace(/\n?$/, '\n')),
  )
  const [content, setContent] = useState(initialText)
  const [target, setTarget] = useState<NoteRecord | null>(null)
  const [isCleared, setCleared] = useState(false)
  const [isSaving, setSaving] = useState(false)
  const [failure, setFailure] = useState('')
  const isBusy = useRef(false)
  const editor = useRef<CaptureEditorHandle>(null)
  const isBlank = !content.trim()
  const isAppending = mode === 'append'

  const focusEditorFirst = useEffectEvent(() => {
    if (isWholeWindow || !isAppending) editor.current?.focus()
  })
  useEffect(() => focusEditorFirst(), [])

  function write(text: string) {
    setContent(text)
    if (!initialContent) unsavedCapture.write(text)
  }
  function changeMode(next: CaptureMode) {
    setMode(next)
    setCleared(false)
    if (next === 'new') {
      setTarget(null)
      if (!isWholeWindow) editor.current?.focus()
    } else onAppend?.()
  }
  function choose(note: NoteRecord) {
    setTarget(note)
    editor.current?.focus()
  }
  function clearTarget() {
    setTarget(null)
    setCleared(true)
  }

  async function save(text: string) {
    if (!isAppending || !target) {
      return quickCaptureFacade.createNote(appStore.getState().vaultPath, text, captureSource)
    }
    const result = await quickCaptureFacade.appendTimestamped(target.path, text)
    if (result.success) quickCaptureFacade.rememberRecentTarget(target.path)
    return result
  }
  async function submit() {
    if (isBusy.current || isBlank) return
    isBusy.current = true
    setSaving(true)
    setFailure('')
    // The line for a next thought isn't the user's until something stands there.
    const text = !initialContent && content === initialText ? content.replace(/\n$/, '') : content
    try {
      const { success, error } = await save(text)
      if (success) {
        if (!initialContent) unsavedCapture.saved(writtenSince(text))
        onClose()
      } else setFailure(error ?? 'The text could not be saved.')
    } catch (error) {
      console.error('[QuickCapture] Error:', error)
      setFailure(errorText(error))
    } finally {
      isBusy.current = false
      setSaving(false)
    }
  }

  /** Before every other handler, so that one press saves once wherever the focus is. */
  const pressFirst = useEffectEvent((event: KeyboardEvent) => {
    if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey) || event.isComposing || isCovered(isWholeWindow))
      return
    event.preventDefault()
    event.stopImmediatePropagation()
    void submit()
  })
  const pressLast = useEffectEvent((event: KeyboardEvent) => {
    // The list of the slash commands closes first.
    if (event.key !== 'Escape' || event.isComposing || event.defaultPrevented || isCovered(isWholeWindow)) return
    if (isAppending && target) clearTarget()
    else onClose()
  })
  useEffect(() => {
    const first = (event: KeyboardEvent) => pressFirst(event)
    const last = (event: KeyboardEvent) => pressLast(event)
    addEventListener('keydown', first, { capture: true })
    addEventListener('keydown', last)
    return () => {
      removeEventListener('keydown', first, { capture: true })
      removeEventListener('keydown', last)
    }
  }, [])

  const place = !isAppending
    ? 'Saves to Inbox'
    : target
      ? `Appends to: ${displayName(target.path)}`
      : 'Select a note above'
  return (
    <>
      <CaptureHeader icon={Zap} title={words.title}>
        <div className="end">
          <Segments label="Save as" value={mode} choices={MODES} onChange={changeMode} />
        </div>
        <IconButton icon={X} label="Close" onClick={onClose} />
      </CaptureHeader>
      {isAppending && target && (
        <div className={styles.target}>
          <Icon of={FileText} />
          <span className="cut">{displayName(target.path)}</span>
          <IconButton small icon={X} label="Choose another note" onClick={clearTarget} />
        </div>
      )}
      {isAppending && !target && <AppendTargetPicker takesFocus={!isWholeWindow || isCleared} onChoose={choose} />}
      <CaptureEditor
        ref={editor}
        label="Text"
        initialText={initialText}
        onChange={write}
        onSubmit={() => void submit()}
      />
      <footer className={styles.foot}>
        {failure ? (
          <p role="alert" className="cut">
            {failure}
          </p>
        ) : (
          <p className="cut">{place}</p>
        )}
        <Keys>{`${modKeyLabel()}+Enter`}</Keys>
        <Button kind="main" disabled={isSaving || isBlank || (isAppending && !target)} onClick={() => void submit()}>
          {isSaving && <Spinner />}
          {isSaving ? words.saving : words[mode]}
        </Button>
      </footer>
    </>
  )
}
