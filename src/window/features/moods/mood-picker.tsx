import { X } from 'lucide-react'
import { useState } from 'react'
import { dailyNotesController, type MoodRecord } from '#core/daily-notes/index.ts'
import { useUnsavedText } from '#core/notes/unsaved-fields.ts'
import { Button, IconButton, Modal, moveAlong, TextArea } from '#core/ui/index.ts'
import { MoodEmoji } from './mood-emoji.tsx'
import { MOOD_PICKER_FEELINGS, MOOD_PICKER_OPTIONS, moodHueOf, moodLabelOf, type MoodLevel } from './mood-options.ts'
import styles from './mood-picker.module.css'
import { saveMoodToDailyNote } from './save-mood.ts'

interface MoodPickerModalProps {
  onClose(): void
  /** Returns whether the mood is saved; otherwise the picker keeps what was chosen. */
  onSave?(record: MoodRecord): Promise<boolean>
}

export default function MoodPickerModal({ onClose, onSave = saveMoodToDailyNote }: MoodPickerModalProps) {
  const [mood, setMood] = useState<MoodLevel | null>(null)
  const [tags, setTags] = useState<readonly string[]>([])
  const [typed, setTyped] = useUnsavedText('mood note')
  const note = typed?.text ?? ''
  const [isSaving, setSaving] = useState(false)

  function close() {
    setTyped(null)
    onClose()
  }
  function choose(level: MoodLevel) {
    setMood(level)
    setTags([])
  }

  async function log() {
    if (!mood || isSaving) return
    const record: MoodRecord = {
      mood,
      mood_label: moodLabelOf(mood),
      mood_tags: [...tags],
      mood_note: note.trim(),
      mood_logged: new Date().toISOString(),
    }
    setSaving(true)
    const isSaved = await onSave(record)
    setSaving(false)
    if (!isSaved) return
    dailyNotesController.moodLogged(record)
    close()
  }

  const toggle = (tag: string) => setTags(tags.includes(tag) ? tags.filter((other) => other !== tag) : [...tags, tag])

  return (
    <Modal label="How are you feeling?" priority="priority" className={styles.card} onClose={close}>
      <header>
        <h2>How are you feeling?</h2>
        <IconButton icon={X} label="Close" onClick={close} />
      </header>
      <p>Track your mood to see patterns over time</p>
      <div
        role="radiogroup"
        aria-label="Mood"
        className={styles.levels}
        onKeyDown={(event) => moveAlong(event, { choose: true })}
      >
        {MOOD_PICKER_OPTIONS.map(({ value, label }) => (
          <button
            key={value}
            type="button"
            role="radio"
            aria-checked={value === mood}
            tabIndex={value === (mood ?? 1) ? 0 : -1}
            data-first={value === 1 || undefined}
            style={moodHueOf(value)}
            onClick={() => choose(value)}
          >
            <MoodEmoji mood={value} />
            {label}
          </button>
        ))}
      </div>
      {mood && (
        <div className={styles.more}>
          <h3>What's driving this feeling?</h3>
          <div className={styles.tags} role="group" aria-label="What's driving this feeling?" style={moodHueOf(mood)}>
            {MOOD_PICKER_FEELINGS[mood].map((tag) => (
              <button key={tag} type="button" aria-pressed={tags.includes(tag)} onClick={() => toggle(tag)}>
                {tag}
              </button>
            ))}
          </div>
          <TextArea
            label="Note"
            rows={2}
            placeholder="Add a note (optional)"
            value={note}
            onChange={(text) => setTyped({ text, read: '' })}
          />
        </div>
      )}
      <footer>
        <Button kind="main" disabled={!mood || isSaving} onClick={() => void log()}>
          Log Mood
        </Button>
      </footer>
    </Modal>
  )
}
