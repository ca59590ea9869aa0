import { LEFT_OUT, type RecordRow } from '#shared/sync/projections.ts'
import type { FoundationPlatform } from '#sync/engine/platform/index.ts'

/** An inbox with at most one capture. */
export function newInbox(row: RecordRow | null) {
  const inbox = { row }
  let seen = 'deleted'
  const digest = () => (inbox.row ? JSON.stringify(inbox.row) : 'deleted')
  const openRecords: FoundationPlatform['openRecords'] = () => ({
    changes: async () =>
      digest() === seen ? [] : [{ kind: 'inbox_capture', key: 'tea', row: inbox.row, digest: digest() }],
    leftOut: async () => [],
    observed: async (_kind, _key, observed) => void (seen = observed.replace(LEFT_OUT, '')),
    async apply(_kind, _key, received) {
      if (digest() !== seen) return 'local_changed'
      inbox.row = received
      seen = digest()
      return 'applied'
    },
  })
  return { inbox, openRecords }
}
