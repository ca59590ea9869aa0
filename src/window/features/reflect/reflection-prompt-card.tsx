import { useEffect, useRef, useState } from 'react'
import { create, type StoreApi, type UseBoundStore } from 'zustand'
import { dailyNoteSettings, dailyNotesController } from '#core/daily-notes/index.ts'
import { openEditorRegistry } from '#core/note-files/index.ts'
import { followUser } from '#core/notes/index.ts'
import { Button, Card, TextArea } from '#core/ui/index.ts'
import { dashboardController } from '#core/workspace/index.ts'
import { createReflectionDraft, type ReflectionDraft } from './reflection-draft.ts'
import { reflectionPromptOfDay } from './reflection-prompts.ts'
import styles from './reflect.module.css'

const READ_AGAIN_MS = 3000

interface DayDraft {
  day: string
  /** The question that stands in the note; without one, that of the day. */
  question: UseBoundStore<StoreApi<string>>
  draft: ReflectionDraft
}

/** For this vault and day, also when it is saved after a switch to another vault or after midnight. */
function openDraft(vaultPath: string, day: string): DayDraft {
  const { loadTodaysReflection, saveReflectionToToday } = dailyNotesController
  const prompt = reflectionPromptOfDay(day)
  const question = create(() => prompt)
  const draft = createReflectionDraft({
    async load() {
      const reflection = await loadTodaysReflection(vaultPath, dailyNoteSettings(), day)
      question.setState(reflection?.prompt || prompt, true)
      return reflection?.response ?? ''
    },
    // The note keeps its own question. The one of the day tells whether the user wrote it.
    save: async (text, read) =>
      (await saveReflectionToToday(vaultPath, prompt, text, dailyNoteSettings(), day, read)) !== null,
    onFirstSave: dashboardController.reflectionInlineSaved,
  })
  return { day, question, draft }
}

/** The draft of today. The one of yesterday stays until it is saved and nobody is typing into it. */
function useDraftOfToday(vaultPath: string, today: string): DayDraft {
  const [shown, setShown] = useState(() => openDraft(vaultPath, today))
  const isAtRest = shown.draft.store((state) => (state.isLoaded || state.isUnreadable) && state.status === 'idle')
  const isOver = isAtRest && shown.day !== today
  useEffect(() => {
    if (!isOver) return
    let isWanted = true
    const next = openDraft(vaultPath, today)
    void next.draft.load().then(() => isWanted && setShown(next))
    return () => void (isWanted = false)
  }, [isOver, vaultPath, today])
  return shown
}

/** Saves the answer when the card or the window closes. */
function keepSaved(draft: ReflectionDraft): () => void {
  const forget = openEditorRegistry.register({
    path: () => null,
    pause() {},
    rename() {},
    // The answer belongs to no open note, so it is saved only if all texts are.
    async flush(accepts) {
      if (accepts('') && !(await draft.flush())) throw new Error('The reflection could not be saved')
    },
  })
  return () => void draft.flush().finally(forget)
}

function statusText({ text, status, isUnreadable }: ReturnType<ReflectionDraft['store']['getState']>): string {
  if (isUnreadable) return "Today's daily note can't be read. Trying again…"
  if (status === 'saving') return 'Saving…'
  if (status === 'dirty') return 'Editing…'
  if (status === 'failed') return "Could not be saved to today's daily note"
  return status === 'saved' || text.trim() ? "Saved to today's daily note" : "Saves to today's daily note · #reflection"
}

interface ReflectionPromptCardProps {
  vaultPath: string
  today: string
  /** Changes when daily notes have been written. */
  version: number
  onOpenDailyNote(): void
}

/** A question a day. The answer becomes a section of today's note. */
export function ReflectionPromptCard({ vaultPath, today, version, onOpenDailyNote }: ReflectionPromptCardProps) {
  const { question, draft } = useDraftOfToday(vaultPath, today)
  const state = draft.store()
  useEffect(() => keepSaved(draft), [draft])
  const field = useRef<HTMLTextAreaElement>(null)
  // Another text would move the cursor. Leaving the field shows what others have written.
  useEffect(() => {
    if (document.activeElement !== field.current) void draft.load()
  }, [draft, version])
  useEffect(() => {
    if (!state.isUnreadable) return
    const timer = setInterval(() => void draft.load(), READ_AGAIN_MS)
    return () => clearInterval(timer)
  }, [draft, state.isUnreadable])

  async function openNote() {
    dashboardController.promptDailyNoteOpened()
    const hasUserLeft = followUser()
    const isSaved = await draft.flush()
    if (isSaved && !hasUserLeft()) onOpenDailyNote()
  }
  return (
    <Card className={styles.prompt}>
      <h2 dir="auto">{question()}</h2>
      <TextArea
        ref={field}
        label="Your reflection"
        placeholder="A sentence or two is enough…"
        rows={3}
        dir="auto"
        disabled={!state.isLoaded}
        value={state.text}
        onChange={draft.change}
        onBlur={() => void draft.flush().then(draft.load)}
      />
      <footer>
        <small role="status" data-failed={state.status === 'failed' || state.isUnreadable || undefined}>
          {statusText(state)}
        </small>
        <Button kind="plain" onClick={() => void openNote()}>
          Open in daily note <span className="arrow">↗</span>
        </Button>
      </footer>
    </Card>
  )
}
