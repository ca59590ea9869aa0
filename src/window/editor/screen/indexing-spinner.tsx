import { Spinner } from '#core/ui/index.ts'
import { useIndexingState } from '#core/search/use-indexing-state.ts'

/** An ordinary save queues fewer. */
const MANY = 50

/** While a note loads. A large vault that is indexed for the first time makes it wait, which it explains. */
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
