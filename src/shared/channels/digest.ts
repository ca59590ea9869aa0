import { event, request } from './define.ts'

export interface DigestActivity {
  notesCreated: number
  notesEdited: number
  /** In notes created this week. */
  wordsWritten: number
  activeDays: number
  totalDays: number
  /** Compared with the week before. */
  notesCreatedDelta: number
  notesEditedDelta: number
  wordsWrittenDelta: number
}

export interface TopicMomentumItem {
  tag: string
  /** Notes of this week. */
  noteCount: number
  trend: 'rising' | 'falling' | 'new' | 'stable'
  /** Notes of the week before. */
  prevCount: number
}

export interface DigestLoopItem {
  type: 'stale_capture' | 'unchecked_todo'
  notePath: string
  noteTitle: string
  detail: string
  daysOld: number
}

export interface RediscoveryItem {
  type: 'revived' | 'this_week_last_month'
  notePath: string
  noteTitle: string
  lastModified: number
}

export type ConnectionItem =
  | { type: 'orphan'; notePath: string; noteTitle: string }
  | {
      type: 'suggested_link'
      notePath: string
      noteTitle: string
      relatedPath: string
      relatedTitle: string
      sharedTags: string[]
    }

export interface SignatureStat {
  label: string
  value: string
  description: string
}

export interface WeeklyDigestReport {
  generatedAt: number
  weekStart: number
  weekEnd: number
  activity: DigestActivity
  topicMomentum: TopicMomentumItem[]
  openLoops: DigestLoopItem[]
  rediscoveries: RediscoveryItem[]
  connections: ConnectionItem[]
  signatureStat: SignatureStat
}

export interface VaultOverview {
  totalNotes: number
  oldestNoteDate: number
  newestNoteDate: number
  timeSpanWeeks: number
  avgNotesPerWeek: number
}

export interface KnowledgeMapEntry {
  tag: string
  noteCount: number
}

export interface BuriedGem {
  notePath: string
  noteTitle: string
  daysSinceModified: number
}

export interface VaultInsightReport {
  generatedAt: number
  noteCount: number
  overview: VaultOverview
  knowledgeMap: KnowledgeMapEntry[]
  openLoops: DigestLoopItem[]
  buriedGems: BuriedGem[]
  connections: ConnectionItem[]
  signatureStat: SignatureStat
}

/** The weekly digest and the vault insight; null if it could not be created. */
export const digestChannels = {
  generateWeeklyDigest: request<() => WeeklyDigestReport | null>()('generate-weekly-digest'),
  getCachedWeeklyDigest: request<() => WeeklyDigestReport | null>()('get-cached-weekly-digest'),
  generateVaultInsight: request<() => VaultInsightReport | null>()('generate-vault-insight'),
  onDigestReady: event()('digest-ready'),
}
