import type { MoodRecord } from '#core/daily-notes/index.ts'
import { registerFeatureService } from '#core/registry/feature-services.ts'

declare module '#core/registry/feature-services.ts' {
  interface FeatureServices {
    moods: { saveToDailyNote(record: MoodRecord): Promise<void> }
  }
}

registerFeatureService('moods', {
  saveToDailyNote: async (record) => (await import('./save-mood.ts')).saveMoodToDailyNote(record),
})
