import { useEffect, useState } from 'react'
import { dailyNoteSettings, dailyNotesController, MOOD_LABELS } from '#core/daily-notes/index.ts'
import { Button, Card, SectionHead } from '#core/ui/index.ts'
import { appStore, dashboardController, uiController } from '#core/workspace/index.ts'
import { todayDateString } from '#shared/paths/index.ts'
import { moodHueOf } from '#features/moods/index.ts'
import styles from './reflect.module.css'

const MOOD_CHOICES = [1, 2, 3, 4, 5]

export function MoodCheckin({ onOpenDailyNote }: { onOpenDailyNote(): void }) {
  const vaultPath = appStore((state) => state.vaultPath)
  const [level, setLevel] = useState<number | null>(null)
  const [isSaving, setSaving] = useState(false)
  const [wasSaved, setWasSaved] = useState(false)

  useEffect(() => {
    if (!vaultPath) return
    let isWanted = true
    dailyNotesController.fetchMoodHistory(vaultPath, dailyNoteSettings()).then(
      (entries) => {
        const today = entries.find(({ date }) => date === todayDateString())
        // If the user has chosen a mood meanwhile, that one stays.
        if (isWanted) setLevel((chosen) => chosen ?? today?.mood ?? null)
      },
      (error: unknown) => console.error('[MoodCheckin] fetch failed', error),
    )
    return () => {
      isWanted = false
      setLevel(null)
    }
  }, [vaultPath])

  async function save(next: number) {
    if (isSaving || !vaultPath) return
    setLevel(next)
    setSaving(true)
    const path = await dailyNotesController.quickSaveMoodToToday(vaultPath, next, dailyNoteSettings())
    setSaving(false)
    if (path === null) {
      setLevel(level)
      uiController.showToast('Your mood could not be saved', 'error')
      return
    }
    setWasSaved(true)
    dashboardController.moodQuickSaved(next, MOOD_LABELS[next]!)
  }

  return (
    <Card>
      <SectionHead title="How are you today?">
        {level !== null && !wasSaved && <small>already logged · tap to update</small>}
      </SectionHead>
      <div className={styles.moods} role="radiogroup" aria-label="Pick a mood">
        {MOOD_CHOICES.map((mood) => (
          <button
            key={mood}
            type="button"
            role="radio"
            aria-checked={mood === level}
            aria-disabled={isSaving}
            style={moodHueOf(mood)}
            onClick={() => void save(mood)}
          >
            <i />
            {MOOD_LABELS[mood]}
          </button>
        ))}
      </div>
      {wasSaved && (
        <p className={styles.followUp}>
          Want to write a sentence about it?
          <Button
            kind="plain"
            onClick={() => {
              dashboardController.moodDailyNoteOpened()
              onOpenDailyNote()
            }}
          >
            Open daily note <span className="arrow">→</span>
          </Button>
        </p>
      )}
    </Card>
  )
}
