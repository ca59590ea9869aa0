import type { CSSProperties } from 'react'
import { Button, Callout } from '#core/ui/index.ts'
import screen from '../../screens/screens.module.css'
import styles from './settings.module.css'
import { formatStorageSize } from './storage-size.ts'

interface Storage {
  used: number
  limit: number | null
}

const sizeText = ({ used, limit }: Storage) =>
  limit === null ? formatStorageSize(used) : `${formatStorageSize(used)} of ${formatStorageSize(limit)}`

function tintOf(percent: number): string {
  if (percent >= 100) return 'var(--danger)'
  return percent >= 80 ? 'var(--warning)' : 'var(--accent)'
}

export function VaultSizeCard({ used, limit }: Storage) {
  const percent = limit ? Math.min(100, Math.round((used / limit) * 100)) : 0
  return (
    <section className={styles.size}>
      <header>
        <h3>Vault size</h3>
        <span>{sizeText({ used, limit })}</span>
      </header>
      {limit !== null && (
        <div
          className={styles.meter}
          role="meter"
          aria-label="Vault size"
          aria-valuemin={0}
          aria-valuemax={100}
          aria-valuenow={percent}
          style={{ '--part': `${percent}%`, '--tint': tintOf(percent) } as CSSProperties}
        />
      )}
    </section>
  )
}

export const StorageFullCard = ({ used, limit, onFreeSpace }: Storage & { onFreeSpace(): void }) => (
  <Callout kind="warning" title="Sync storage full">
    <div className={styles.notice}>
      <p>Your vault has reached its storage limit. Recent uploads were rejected. Free space by deleting notes.</p>
      <p className={screen.small}>{sizeText({ used, limit })}</p>
      <div className={screen.actions}>
        <Button onClick={onFreeSpace}>Free space</Button>
      </div>
    </div>
  </Callout>
)
