import { useState } from 'react'
import { Badge, Button, Card, Spinner } from '#core/ui/index.ts'
import type { ConflictChoice, ConflictDetail, ConflictRecord } from '#shared/sync/service/index.ts'
import { ErrorNotice } from '../../screens/notices.tsx'
import screen from '../../screens/screens.module.css'
import { LineDiffView } from '../history/line-diff-view.tsx'
import { FoldingSection } from '../settings/folding-section.tsx'
import styles from './review.module.css'

export interface ConflictReviewProps {
  conflicts: ConflictRecord[]
  selected: ConflictDetail | null
  busy: boolean
  available: boolean
  error: string | null
  /** If one of the two functions fails, `error` is set. */
  onReview(id: string): Promise<void>
  onResolve(id: string, choice: ConflictChoice): Promise<void>
}

const CONFLICT_CHOICES = [
  { choice: 'theirs', label: 'Keep cloud' },
  { choice: 'mine', label: 'Use local' },
  { choice: 'both', label: 'Keep both' },
] as const

/** The notes of which sync has kept two versions. */
export function ConflictReviewSection(props: ConflictReviewProps) {
  const { conflicts, selected, busy, available, error } = props
  const wantsOpen = conflicts.length > 0 || !available
  const [isOpen, setOpen] = useState(wantsOpen)
  const [wantedOpen, setWantedOpen] = useState(wantsOpen)
  if (wantsOpen !== wantedOpen) {
    setWantedOpen(wantsOpen)
    if (wantsOpen) setOpen(true)
  }
  if (!conflicts.length && available && !error) return null

  return (
    <FoldingSection
      title="Conflict review"
      fact={conflicts.length ? <Badge>{conflicts.length}</Badge> : undefined}
      isOpen={isOpen}
      onToggle={setOpen}
    >
      {!available && (
        <ErrorNotice text={error ?? 'Conflict Center is unavailable. Conflict copies remain in your folder.'} />
      )}
      {available && !conflicts.length && <p className={screen.about}>No unresolved conflicts for this folder.</p>}
      {conflicts.map((record) => (
        <ConflictCard
          key={record.id}
          record={record}
          detail={selected?.record.id === record.id ? selected : null}
          busy={busy}
          onReview={props.onReview}
          onResolve={props.onResolve}
        />
      ))}
      {available && <ErrorNotice text={error} />}
    </FoldingSection>
  )
}

interface CardProps extends Pick<ConflictReviewProps, 'busy' | 'onReview' | 'onResolve'> {
  record: ConflictRecord
  detail: ConflictDetail | null
}

const nameOf = ({ originalPath }: ConflictRecord) => originalPath.replace(/^\//, '').split('/').at(-1) || 'File'

function ConflictCard({ record, detail, busy, onReview, onResolve }: CardProps) {
  const { id, status, reviewedAt, originalKept, originalPath, conflictCopyPath } = record
  return (
    <Card className={styles.conflict} data-testid="blob-conflict">
      <header>
        <h3>{nameOf(record)}</h3>
        {status === 'resolved' && reviewedAt === null && <Badge>Preserved during setup</Badge>}
        {!detail && (
          <Button disabled={busy} onClick={() => void onReview(id).catch(() => {})}>
            Review
          </Button>
        )}
      </header>
      <p>
        {originalKept === 'local'
          ? 'The local version remains at the original path. The cloud version is preserved as a separate copy.'
          : 'The cloud version remains at the original path. The local version is preserved as a separate copy.'}
      </p>
      <p className={screen.path}>Current: {originalPath}</p>
      <p className={screen.path}>Preserved: {conflictCopyPath}</p>
      {detail && <ConflictVersions detail={detail} busy={busy} onResolve={onResolve} />}
    </Card>
  )
}

function ConflictVersions({
  detail,
  busy,
  onResolve,
}: Pick<CardProps, 'busy' | 'onResolve'> & { detail: ConflictDetail }) {
  const { record, mineContent, theirsContent, recoveryReason } = detail
  const [pending, setPending] = useState<'mine' | 'theirs' | null>(null)
  const name = nameOf(record)
  const resolve = (choice: ConflictChoice) =>
    void onResolve(record.id, choice)
      .catch(() => {})
      .then(() => setPending(null))

  return (
    <>
      {recoveryReason && <p role="status">{recoveryReason}</p>}
      {record.fileKind === 'text' ? (
        <section>
          <h4>Read-only Markdown comparison</h4>
          <LineDiffView
            before={mineContent ?? ''}
            after={theirsContent ?? ''}
            beforeLabel="Local version"
            afterLabel="Cloud version"
          />
        </section>
      ) : (
        <p>
          This is a binary file, so Yorv cannot show a text comparison. Both original files remain available until you
          choose.
        </p>
      )}
      {pending ? (
        <div className={screen.question}>
          <p>
            {pending === 'mine'
              ? `Replace ${name} with the preserved local version? The extra conflict file is removed only after your choice is safely recorded.`
              : `Keep the cloud version of ${name}? The preserved local copy is removed only after your choice is safely recorded.`}
          </p>
          <div className={screen.actions}>
            <Button kind="plain" disabled={busy} onClick={() => setPending(null)}>
              Cancel
            </Button>
            <Button kind="main" disabled={busy} onClick={() => resolve(pending)}>
              Confirm {pending === 'mine' ? 'use local' : 'keep cloud'}
            </Button>
          </div>
        </div>
      ) : (
        <div className={screen.actions}>
          {CONFLICT_CHOICES.map(({ choice, label }) => (
            <Button
              key={choice}
              disabled={busy}
              onClick={() => (choice === 'both' ? resolve(choice) : setPending(choice))}
            >
              {label}
            </Button>
          ))}
          {busy && <Spinner />}
        </div>
      )}
    </>
  )
}
