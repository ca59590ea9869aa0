/** The first whose text the message holds. */
const FAILURE_CLASSES: readonly [name: string, pattern: RegExp][] = [
  ['duplicate-triggered', /sync_in_progress|already in progress|already syncing|sync is running/],
  ['timeout', /timeout|timed out|too long|long-running|long running/],
  ['canceled', /cancell?ed/],
  ['interrupted', /abort|interrupted/],
  ['auth', /auth/],
  ['quota', /quota/],
  ['network', /network|fetch|websocket/],
  ['conflict', /conflict/],
  ['database', /sqlite|database/],
  ['filesystem', /fs|file/],
  ['invalid-sync-result', /sync result missing/],
]

/** What kind of failure it was, without its words: they may name a note. */
export function classifySyncFailure(message: string): string {
  const text = message.toLowerCase()
  return FAILURE_CLASSES.find(([, pattern]) => pattern.test(text))?.[0] ?? 'unknown'
}

export function outcomeForFailure(failureClass: string): string {
  if (failureClass === 'duplicate-triggered') return 'duplicate'
  return ['timeout', 'canceled', 'interrupted'].includes(failureClass) ? failureClass : 'failed'
}
