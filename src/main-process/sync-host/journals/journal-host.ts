import { callJobs } from '#desktop/worker-jobs.ts'
import type { JournalCommand } from '#shared/database/index.ts'
import type { JournalStore } from './journal-store.ts'

export type JournalJobs = {
  [Name in keyof JournalStore]: (
    ...args: Parameters<JournalStore[Name]>
  ) => Promise<Awaited<ReturnType<JournalStore[Name]>>>
}

/** In a thread of its own: a slow disk or a long query must not hold up the windows. */
export const startJournals = (folder: string): JournalJobs & { close(): Promise<void> } =>
  callJobs<JournalStore>('sync-journals', folder, ['open', 'call', 'release'])

/** Lends journals to owners, which are compared by identity; none can use another's. */
export function createJournalHost(jobs: JournalJobs) {
  const owners = new Map<string, object>()

  function requireOwner(owner: object, lease: string): void {
    if (owners.get(lease) !== owner) throw new Error('journal_connection_closed')
  }

  async function close(owner: object, lease: string): Promise<void> {
    if (!owners.has(lease)) return
    requireOwner(owner, lease)
    owners.delete(lease)
    await jobs.release(lease)
  }

  return {
    close,
    async open(owner: object, identity: string): Promise<string> {
      const lease = await jobs.open(identity)
      owners.set(lease, owner)
      return lease
    },
    async call(owner: object, lease: string, command: JournalCommand): Promise<unknown> {
      requireOwner(owner, lease)
      return jobs.call(lease, command)
    },
    async closeOwner(owner: object): Promise<void> {
      const leases = [...owners].filter(([, holder]) => holder === owner)
      const outcomes = await Promise.allSettled(leases.map(([lease]) => close(owner, lease)))
      if (outcomes.some(({ status }) => status === 'rejected')) throw new Error('journal_close_failed')
    },
  }
}
