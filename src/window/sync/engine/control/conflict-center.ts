import { toAbsoluteVaultPath } from '#shared/paths/index.ts'
import type { ReviewView } from '../apply/index.ts'
import { FoundationReviewError } from '../apply/errors.ts'
import type { ResolutionDecision, ReviewChoice } from '../journal/index.ts'
import type { BindingLease } from '../runtime/index.ts'
import { currency, enqueue, showStatus, type EngineClient } from './engine-client.ts'
import { failureCode } from './failure-code.ts'
import { foundationSyncStore } from './foundation-sync-store.ts'
import { showReviewPage } from './review-page.ts'
import { refreshSyncStatus, wake } from './sync-pass.ts'
import { foundationSyncTelemetry } from './telemetry.ts'

/** These stay beside the conflict until the user chooses again: the next pass would clear a general failure. */
const SHOWN_WITH_CASE = new Set(['review-changed', 'unwritable-place'])

async function loadReviewPage(
  client: EngineClient,
  lease: BindingLease,
  cursors: string[],
  withFirst = true,
): Promise<void> {
  const isCurrent = currency(client)
  const run = await lease.journal.beginRun()
  const [first] = await showReviewPage(client, lease, run, cursors)
  if (!isCurrent()) return
  if (withFirst && first) {
    const view = await lease.reconcile.preview(run, first.id)
    if (isCurrent() && view) showStatus({ reviews: [view] })
  }
  await refreshSyncStatus(client)
}

const withLease = (client: EngineClient, work: (lease: BindingLease) => Promise<void>) =>
  enqueue(client, async () => {
    if (client.lease) await work(client.lease)
  })

export const review = (client: EngineClient) => withLease(client, (lease) => loadReviewPage(client, lease, ['']))

export const reviewNext = (client: EngineClient) =>
  withLease(client, async (lease) => {
    const { reviewHasMore, reviewCases, reviewCursors } = foundationSyncStore.getState()
    const last = reviewCases.at(-1)
    if (reviewHasMore && last) await loadReviewPage(client, lease, [...reviewCursors, last.id])
  })

export const reviewPrevious = (client: EngineClient) =>
  withLease(client, async (lease) => {
    const { reviewCursors } = foundationSyncStore.getState()
    if (reviewCursors.length > 1) await loadReviewPage(client, lease, reviewCursors.slice(0, -1))
  })

async function showCase(client: EngineClient, lease: BindingLease, caseId: string, versionId?: string): Promise<void> {
  const isCurrent = currency(client)
  const view = await lease.reconcile.preview(await lease.journal.beginRun(), caseId, versionId)
  if (!isCurrent()) return
  if (view) showStatus({ reviews: [view] })
  // An earlier choice was cut off, and has settled it now.
  else await loadReviewPage(client, lease, foundationSyncStore.getState().reviewCursors)
}

export const reviewCase = (client: EngineClient, caseId: string) =>
  withLease(client, async (lease) => {
    if (!foundationSyncStore.getState().reviewCases.some(({ id }) => id === caseId)) return
    showStatus({ reviews: [], reviewFailure: null })
    await showCase(client, lease, caseId)
  })

export const reviewVersion = (client: EngineClient, view: ReviewView, versionId: string) =>
  withLease(client, async (lease) => {
    const isShown = foundationSyncStore.getState().reviews.includes(view)
    if (isShown && view.versions.some(({ id }) => id === versionId)) {
      await showCase(client, lease, view.caseId, versionId)
    }
  })

async function carryOut({ journal, reconcile }: BindingLease, decision: ResolutionDecision) {
  const result = await reconcile.resolve(await journal.beginRun(), decision)
  if (result.outcome !== 'resolved') {
    throw new FoundationReviewError(result.reason === 'unsupported_path' ? 'unwritable-place' : 'review-changed')
  }
  return result
}

export const resolve = (client: EngineClient, { caseId, token }: ReviewView, choice: ReviewChoice) =>
  withLease(client, async (lease) => {
    const isCurrent = currency(client)
    const decision = { id: crypto.randomUUID(), caseId, token, choice }
    showStatus({ reviewFailure: null })
    const result = await carryOut(lease, decision).catch(async (error: unknown) => {
      const code = failureCode(error)
      if (!SHOWN_WITH_CASE.has(code)) throw error
      // The conflict is shown again, since the user can choose only versions that are shown.
      if (isCurrent()) await showCase(client, lease, caseId)
      if (isCurrent()) showStatus({ reviewFailure: code })
      return null
    })
    if (!result || !isCurrent()) return
    foundationSyncTelemetry.resolved(choice)
    showStatus({ reviews: [] })
    await refreshSyncStatus(client)
    const { reviewOpen, reviewCursors } = foundationSyncStore.getState()
    if (reviewOpen && isCurrent()) await loadReviewPage(client, lease, reviewCursors, false)
    if (!isCurrent()) return
    await client.surroundings.refresh(
      client.vaultPath,
      result.paths.map((path) => toAbsoluteVaultPath(client.vaultPath, path)),
    )
    if (isCurrent()) wake(client, { delay: 0, invalidate: false })
  })
