import { Paperclip, Plus, X } from 'lucide-react'
import { useState, type CSSProperties, type DragEvent } from 'react'
import { lazyComponent } from '#core/registry/lazy-component.ts'
import { isFileDrag } from '#core/notes/index.ts'
import { Button, Icon, IconButton, Spinner } from '#core/ui/index.ts'
import type { NoteAttachment } from '#shared/channels/attachments.ts'
import { attachmentKindLook, formatAttachmentSize } from './attachment-kinds.ts'
import { useAttachments } from './use-attachments.ts'
import './resources.css'

interface AttachmentChipProps {
  attachment: NoteAttachment
  onOpen(): void
  onRemove(): void
}

function AttachmentChip({ attachment, onOpen, onRemove }: AttachmentChipProps) {
  const { file_name: name, file_size: size, file_type: kind } = attachment
  const { icon, tint } = attachmentKindLook(kind)
  return (
    <li className="chip file" style={{ '--tint': tint } as CSSProperties}>
      <button type="button" data-tip={`${name} (${formatAttachmentSize(size)}) - Click to preview`} onClick={onOpen}>
        <Icon of={icon} />
        <span className="cut" dir="auto">
          {name}
        </span>
      </button>
      <button
        type="button"
        className="remove"
        aria-label="Remove attachment"
        data-tip="Remove attachment"
        onClick={onRemove}
      >
        <Icon of={X} />
      </button>
    </li>
  )
}

const preview = lazyComponent(() => import('./attachment-preview.tsx'))

interface ResourcesPanelProps {
  path: string
  onAttachmentChange?(): void
  /** A message is shown that the user should see. */
  onAttachmentFeedback?(): void
}

function NoteResources({ path, onAttachmentChange, onAttachmentFeedback }: ResourcesPanelProps) {
  const {
    attachments: found,
    isBusy,
    feedback,
    choose,
    drop,
    remove,
  } = useAttachments(path, onAttachmentFeedback, onAttachmentChange)
  const [isOver, setOver] = useState(false)
  const [opened, setOpened] = useState<NoteAttachment | null>(null)
  const isLoading = found === null
  const attachments = found ?? []
  const isEmpty = !isLoading && !attachments.length && !isOver

  const hover = (event: DragEvent) => {
    if (!isFileDrag(event.dataTransfer)) return
    event.preventDefault()
    event.dataTransfer.dropEffect = 'copy'
    setOver(true)
  }
  const zone = {
    onDragEnter: hover,
    onDragOver: hover,
    onDragLeave({ currentTarget, relatedTarget }: DragEvent) {
      if (!(relatedTarget instanceof Node) || !currentTarget.contains(relatedTarget)) setOver(false)
    },
    onDrop(event: DragEvent) {
      if (!isFileDrag(event.dataTransfer)) return
      event.preventDefault()
      setOver(false)
      void drop([...event.dataTransfer.files])
    },
  }

  return (
    <section className={`note-resources ${isOver ? 'over' : ''}`} aria-label="Resources" {...zone}>
      {isEmpty ? (
        <Button
          kind="plain"
          className="small"
          data-tip="Add attachment"
          disabled={isBusy}
          onClick={() => void choose()}
        >
          {isBusy ? <Spinner /> : <Icon of={Paperclip} />}
          Add attachment
        </Button>
      ) : (
        <>
          <span className="number">Resources ({attachments.length})</span>
          {isOver && <span>Drop files to attach</span>}
          {isLoading && (
            <span className="waiting">
              <Spinner /> Loading attachments...
            </span>
          )}
          {attachments.length > 0 && (
            <ul>
              {attachments.map((attachment) => (
                <AttachmentChip
                  key={attachment.id}
                  attachment={attachment}
                  onOpen={() => setOpened(attachment)}
                  onRemove={() => void remove(attachment)}
                />
              ))}
            </ul>
          )}
          <IconButton small icon={Plus} label="Add attachment" disabled={isBusy} onClick={() => void choose()} />
        </>
      )}
      <span role="status" className={`feedback ${feedback?.type ?? ''}`}>
        {feedback?.message}
      </span>
      {opened && <preview.View key={opened.id} attachment={opened} onClose={() => setOpened(null)} />}
    </section>
  )
}

/** Under a note: the files that are attached to it. */
const ResourcesPanel = (props: ResourcesPanelProps) => <NoteResources key={props.path} {...props} />
export default ResourcesPanel
