import { Check } from 'lucide-react'
import { useEffect, useState } from 'react'
import { followIndexQueue } from '#core/search/use-indexing-state.ts'
import { Icon, Spinner } from '#core/ui/index.ts'
import { createIndexingProgress, type IndexingProgress } from './indexing-progress.ts'

export function IndexingToast() {
  const [progress, setProgress] = useState<IndexingProgress>({ state: 'hidden' })
  useEffect(() => {
    const indexing = createIndexingProgress(setProgress)
    const stopFollowing = followIndexQueue(indexing.report)
    return () => {
      stopFollowing()
      indexing.stop()
    }
  }, [])

  if (progress.state === 'hidden') return null
  if (progress.state === 'done')
    return (
      <div className="pill done" role="status">
        <Icon of={Check} />
        All notes indexed
      </div>
    )
  const { done, peak } = progress
  return (
    <div className="pill" role="status">
      <Spinner />
      <span className="number">{peak ? `Indexing notes... ${done}/${peak}` : 'Indexing notes...'}</span>
    </div>
  )
}
