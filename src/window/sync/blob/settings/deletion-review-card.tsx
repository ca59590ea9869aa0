import { useState } from 'react'
import { Button, Callout, VirtualList } from '#core/ui/index.ts'
import type { DeletionDecisionGroup, DeletionResolution } from '#shared/sync/service/index.ts'
import { Busy } from '../../screens/notices.tsx'
import screen from '../../screens/screens.module.css'
import { countText } from '../count-text.ts'
import styles from './settings.module.css'

interface DeletionReviewCardProps {
  decision: DeletionDecisionGroup
  resolving: boolean
  onResolve(decision: DeletionDecisionGroup, resolution: DeletionResolution): void
}

interface ResolutionTexts {
  resolution: DeletionResolution
  all: string
  one: string
  oneLabel(path: string): string
}

const RESOLUTIONS: Record<DeletionDecisionGroup['direction'], readonly ResolutionTexts[]> = {
  'local-to-cloud': [
    {
      resolution: 'propagate-deletion',
      all: 'Propagate deletion',
      one: 'Delete from cloud',
      oneLabel: (path) => `Delete ${path} from cloud`,
    },
    {
      resolution: 'restore-locally',
      all: 'Restore locally',
      one: 'Restore here',
      oneLabel: (path) => `Restore ${path} locally`,
    },
  ],
  'cloud-to-local': [
    {
      resolution: 'apply-deletion-locally',
      all: 'Apply deletion locally',
      one: 'Delete here',
      oneLabel: (path) => `Delete ${path} on this device`,
    },
    {
      resolution: 'keep-locally-and-restore-cloud',
      all: 'Keep locally and restore to cloud',
      one: 'Keep here',
      oneLabel: (path) => `Keep ${path} locally`,
    },
  ],
}

/** Deletions that sync does not carry out unasked, with the user's choice for all or for each. */
export function DeletionReviewCard({ decision, resolving, onResolve }: DeletionReviewCardProps) {
  const [isOpen, setOpen] = useState(false)
  const { direction, status, paths, pathCount } = decision
  const count = countText(pathCount, 'file')
  const choices = RESOLUTIONS[direction]
  const explanation =
    direction === 'local-to-cloud'
      ? `You deleted ${count} on this device. Remove them from the cloud and other devices, or restore them here from the cloud.`
      : `${count} ${pathCount === 1 ? 'was' : 'were'} deleted on another device. Apply those deletions here, or keep these local copies and restore them to the cloud.`

  return (
    <Callout kind="warning" title={`Choose what happens to ${count}`}>
      <div className={styles.notice}>
        <p>{explanation} Cloud deletions remain in Sync Trash for 15 days.</p>
        {status === 'resolution_requested' ? (
          <p className={screen.actions} role="status">
            <Busy>Choice saved. Sync will finish this action safely.</Busy>
          </p>
        ) : (
          <>
            <div className={screen.actions}>
              {choices.map(({ resolution, all }) => (
                <Button key={resolution} disabled={resolving} onClick={() => onResolve(decision, resolution)}>
                  {all}
                </Button>
              ))}
              <Button kind="plain" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
                Review {count}
              </Button>
            </div>
            {isOpen && (
              <VirtualList
                className={styles.rows}
                role="list"
                aria-label="Deleted files"
                items={paths}
                rowHeight="var(--control)"
                keyOf={(path) => path}
              >
                {(path) => (
                  <div role="listitem">
                    <code className="cut">{path}</code>
                    {choices.map(({ resolution, one, oneLabel }) => (
                      <Button
                        key={resolution}
                        kind="plain"
                        aria-label={oneLabel(path)}
                        disabled={resolving}
                        onClick={() => onResolve({ ...decision, paths: [path], pathCount: 1 }, resolution)}
                      >
                        {one}
                      </Button>
                    ))}
                  </div>
                )}
              </VirtualList>
            )}
          </>
        )}
      </div>
    </Callout>
  )
}
