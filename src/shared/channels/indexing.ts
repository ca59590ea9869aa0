import { request } from './define.ts'

/** A place that names a note without linking to it. */
export interface UnlinkedMention {
  source_path: string
  target_name: string
  context: string
  line_number: number
}

export interface MentionSearch {
  notePath: string
  noteName: string
  /** The position where the search continues, 0 at first. */
  after: number
  limit: number
}

export interface MentionsFound {
  mentions: UnlinkedMention[]
  /** Null at the end. */
  next: number | null
}

/** Task rows of excluded folders, and mentions of a note. */
export const indexingChannels = {
  findUnlinkedMentions: request<(search: MentionSearch) => MentionsFound>()('find-unlinked-mentions'),
  purgeTasksForExcludedFolders: request<() => { purgedNotePaths: string[]; orphanedCount: number }>()(
    'purge-tasks-for-excluded-folders',
  ),
}
