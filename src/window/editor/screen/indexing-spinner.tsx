import { Spinner } from '#core/ui/index.ts'
import { useIndexingState } from '#core/search/use-indexing-state.ts'

/** Only the first indexing of a vault queues more notes than this. */
const MANY = 50

/** Shown while a note loads. It explains the wait while a large vault is indexed for the first time. */
export function IndexingSpinner({ className = '' }: { className?: string }) {
  const { isIndexing, remaining, total } = useIndexingState()
  return (
    <div className={`indexing-spinner ${className}`} role="status">
      <Spinner />
      {isIndexing && total > MANY && (
        <>
          <p>Setting up your vault...</p>
          <small className="number">
            Indexing {total - remaining}/{total} notes (one-time)
          </small>
        </>
      )}
    </div>
  )
}
