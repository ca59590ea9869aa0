import type { VoiceInsightsRecord } from '#shared/channels/attachments.ts'
import type { Connection } from '../types.ts'

type Row = Omit<VoiceInsightsRecord, 'open_questions' | 'decisions' | 'topics'> &
  Record<'open_questions_json' | 'decisions_json' | 'topics_json', string>

function readTexts(json: string): string[] {
  try {
    const values: unknown = JSON.parse(json)
    return Array.isArray(values) ? values.filter((value) => typeof value === 'string') : []
  } catch {
    return []
  }
}

function readRow(row: Row | undefined): VoiceInsightsRecord | null {
  if (!row) return null
  const { open_questions_json, decisions_json, topics_json, ...rest } = row
  return {
    ...rest,
    open_questions: readTexts(open_questions_json),
    decisions: readTexts(decisions_json),
    topics: readTexts(topics_json),
  }
}

export function createVoiceInsightsRepository(connection: Connection) {
  const find = connection.prepare<[string, number], Row>(
    'SELECT * FROM voice_insights WHERE recording_id = ? AND insights_version = ?',
  )
  const latest = connection.prepare<[string], Row>(
    'SELECT * FROM voice_insights WHERE note_path = ? ORDER BY insights_version DESC, created_at DESC LIMIT 1',
  )
  const upsert = connection.prepare<[Row]>(`
    INSERT OR REPLACE INTO voice_insights
      (recording_id, insights_version, note_path, summary, open_questions_json, decisions_json, topics_json,
       provider, model, created_at)
    VALUES
      (@recording_id, @insights_version, @note_path, @summary, @open_questions_json, @decisions_json, @topics_json,
       @provider, @model, @created_at)`)

  return {
    getVoiceInsights: (recordingId: string, version: number): VoiceInsightsRecord | null =>
      readRow(find.get(recordingId, version)),
    getLatestVoiceInsightsForNote: (notePath: string): VoiceInsightsRecord | null => readRow(latest.get(notePath)),
    upsertVoiceInsights({ open_questions, decisions, topics, ...record }: VoiceInsightsRecord): void {
      upsert.run({
        ...record,
        open_questions_json: JSON.stringify(open_questions),
        decisions_json: JSON.stringify(decisions),
        topics_json: JSON.stringify(topics),
      })
    },
  }
}
