import { Paperclip, Plus } from 'lucide-react'
import { plannerController } from '#core/planner/index.ts'
import { Button, Icon } from '#core/ui/index.ts'
import { ATTACHMENT_KIND_ICONS } from '../planner-view.ts'
import { CardLine } from './card-parts.tsx'
import styles from './cards.module.css'
import type { Item } from './item-changes.ts'
import { PlannerSketchThumb } from './planner-sketch-thumb.tsx'

interface AttachedProps {
  target: Item
  busy: boolean
  onAttach(kind: 'note' | 'sketch'): void
  onOpen(open: () => unknown): void
}

/** The notes and drawings that are linked under a block in its daily note. */
export function Attached({ target, busy, onAttach, onOpen }: AttachedProps) {
  const attachments = target.kind === 'block' ? target.block.attachments : []
  return (
    <CardLine icon={Paperclip} apart>
      <h3 className="caption">Attached</h3>
      {target.kind === 'block' &&
        attachments.map((attachment, at) => {
          const icon = <Icon of={ATTACHMENT_KIND_ICONS[attachment.kind]} />
          return (
            <button
              key={`${at}:${attachment.target}`}
              type="button"
              className="row"
              onClick={() => onOpen(() => plannerController.openAttachment(target.path, attachment))}
            >
              {attachment.kind === 'sketch' ? (
                <PlannerSketchThumb file={plannerController.attachmentFile(target.path, attachment)} fallback={icon} />
              ) : (
                icon
              )}
              <span className="cut">{attachment.label}</span>
            </button>
          )
        })}
      {!attachments.length && (
        <p className="hint">
          {target.kind === 'block'
            ? 'Attach notes or a sketch. They live under this block in your daily log.'
            : "Attach notes or a sketch for this day. They live under the block in that day's log."}
        </p>
      )}
      <div className={styles.flow}>
        <Button icon={Plus} aria-disabled={busy} onClick={() => onAttach('note')}>
          Notes
        </Button>
        <Button icon={Plus} aria-disabled={busy} onClick={() => onAttach('sketch')}>
          Sketch
        </Button>
      </div>
    </CardLine>
  )
}
