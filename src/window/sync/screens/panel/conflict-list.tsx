import { Button } from '#core/ui/index.ts'
import { foundationSync } from '../../engine/control/foundation-sync.ts'
import { foundationSyncStore } from '../../engine/control/foundation-sync-store.ts'
import styles from '../screens.module.css'
import type { Act } from './use-panel-actions.ts'

export function ConflictList({ isBusy, act }: { isBusy: boolean; act: Act }) {
  const { reviewCases, reviewCursors, reviewHasMore, reviews } = foundationSyncStore()
  const page = reviewCursors.length
  return (
    <section className={styles.group} data-testid="foundation-conflict-list">
      <h3>Conflict Center</h3>
      {reviewCases.length === 0 && <p className={styles.about}>No unresolved conflicts.</p>}
      <ul className={styles.cases} aria-label="Conflicts on this page" tabIndex={reviewCases.length ? 0 : undefined}>
        {reviewCases.map(({ id, path }) => (
          <li key={id}>
            <button
              type="button"
              className="row"
              aria-pressed={reviews.some(({ caseId }) => caseId === id)}
              disabled={isBusy}
              onClick={() => void act(() => foundationSync.reviewCase(id))}
            >
              {path ?? 'Deleted file'}
            </button>
          </li>
        ))}
      </ul>
      <div className={styles.pages}>
        <Button
          kind="plain"
          data-repeats
          disabled={isBusy || page === 1}
          onClick={() => void act(() => foundationSync.reviewPrevious())}
        >
          Previous conflicts
        </Button>
        <span>Page {page}</span>
        <Button
          kind="plain"
          data-repeats
          disabled={isBusy || !reviewHasMore}
          onClick={() => void act(() => foundationSync.reviewNext())}
        >
          Next conflicts
        </Button>
      </div>
    </section>
  )
}
