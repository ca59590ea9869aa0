import { Progress } from '#core/ui/index.ts'
import type { SyncRunProgress } from '#shared/sync/service/index.ts'
import styles from './settings.module.css'

export function TransferProgress({ progress: { phase, current, total, path } }: { progress: SyncRunProgress }) {
  const label = phase === 'pull' ? 'Downloading' : 'Uploading'
  const part = total > 0 ? current / total : 0
  return (
    <div className={styles.transfer}>
      <header>
        <span>
          {label} {current} / {total}
        </span>
        <span>{Math.round(part * 100)}%</span>
      </header>
      <Progress label={label} part={part} />
      {path && <span className="cut">{path}</span>}
    </div>
  )
}
