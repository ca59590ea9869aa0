import { Check } from 'lucide-react'
import { useEffect, useState } from 'react'
import { Icon, Spinner } from '#core/ui/index.ts'
import { getIndexQueueLength } from '#core/vault/index.ts'
import { createIndexingProgress, type IndexingProgress } from './indexing-progress.ts'

const EVERY = 1500

export function IndexingToast() {
  const [progress, setProgress] = useState<IndexingProgress>({ state: 'hidden' })
  useEffect(() => {
    const indexing = createIndexingProgress(setProgress)
    const ask = () =>
      void getIndexQueueLength().then(indexing.report, (error: unknown) =>
        console.warn('[indexing] failed to poll embedding queue length', error),
      )
    ask()
    const timer = setInterval(ask, EVERY)
    return () => {
      clearInterval(timer)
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
