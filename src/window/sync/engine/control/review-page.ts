import type { ReviewView } from '../apply/index.ts'
import type { ReviewCase, RunToken } from '../journal/index.ts'
import type { BindingLease } from '../runtime/index.ts'
import { currency, showStatus, type EngineClient } from './engine-client.ts'
import { foundationSyncStore } from './foundation-sync-store.ts'

const PAGE_SIZE = 25

/** Lists the conflicts after the last cursor. Of those that were open, the ones still listed stay so. */
export async function showReviewPage(
  client: EngineClient,
  lease: BindingLease,
  run: RunToken,
  cursors: string[],
  open: ReviewView[] = [],
): Promise<ReviewCase[]> {
  const isCurrent = currency(client)
  const cases = await lease.reconcile.list(run, cursors.at(-1) ?? '', PAGE_SIZE + 1)
  if (!isCurrent()) return []
  // The last conflict of this page was settled.
  if (cases.length === 0 && cursors.length > 1) return showReviewPage(client, lease, run, cursors.slice(0, -1), open)
  const reviewCases = cases.slice(0, PAGE_SIZE)
  showStatus({
    reviewOpen: true,
    reviewCases,
    reviewCursors: cursors,
    reviewHasMore: cases.length > PAGE_SIZE,
    reviews: open.filter(({ caseId }) => reviewCases.some(({ id }) => id === caseId)),
  })
  return reviewCases
}

/** The list stays open for good, while passes find conflicts and settle others. */
export async function refreshReviewPage(client: EngineClient): Promise<void> {
  const { lease } = client
  const { reviewOpen, reviewCursors, reviews } = foundationSyncStore.getState()
  if (!lease || !reviewOpen) return
  await showReviewPage(client, lease, await lease.journal.beginRun(), reviewCursors, reviews)
}
