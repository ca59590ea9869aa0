import {
  Archive,
  AudioLines,
  Code,
  Copy,
  ExternalLink,
  Eye,
  FilePlus,
  FileText,
  Image,
  Link,
  Play,
  Search,
  SquareCheck,
  StickyNote,
  Trash,
  Video,
  Workflow,
} from 'lucide-react'
import type { IconShape } from '#core/ui/index.ts'
import type { CaptureAction, InboxCapture } from '../capture-types.ts'

export type PromotedKind = 'task' | 'note'

export const promotedKindOf = ({ promotedTaskId, promotedNotePath }: InboxCapture): PromotedKind | null =>
  promotedTaskId ? 'task' : promotedNotePath ? 'note' : null

export const PROMOTED_LABELS: Record<PromotedKind, string> = { task: 'Task added', note: 'Note created' }

export const isMediaCapture = ({ preview }: InboxCapture): boolean =>
  preview.mediaType === 'video' || preview.mediaType === 'audio'

const COPY_LABELS = { url: 'Copy URL', code: 'Copy code', text: 'Copy text', image: 'Copy source', pdf: 'Copy source' }
export const copyActionLabel = ({ kind }: InboxCapture): string => COPY_LABELS[kind]

/**
 * Returns the stored actions of a capture, without sharing, which a desktop can't do. Older captures lack the newer
 * actions, which are added.
 */
export function cardActionsFor(item: InboxCapture): { buttons: CaptureAction[]; menu: CaptureAction[] } {
  const actions = item.actions.filter(({ id }) => id !== 'share')
  const has = (wanted: string) => actions.some(({ id }) => id === wanted)
  if (!has('add_to_brainstorm'))
    actions.push({ id: 'add_to_brainstorm', label: 'Add to Brainstorm', icon: 'link', placement: 'overflow' })
  if (!has('copy')) {
    const source = actions.findIndex(({ id }) => id === 'open_source')
    const copy: CaptureAction = { id: 'copy', label: copyActionLabel(item), icon: 'copy', placement: 'overflow' }
    actions.splice(source < 0 ? actions.length : source + 1, 0, copy)
  }
  const isInMenu = ({ placement }: CaptureAction) => placement === 'overflow'
  return { buttons: actions.filter((action) => !isInMenu(action)), menu: actions.filter(isInMenu) }
}

const ACTION_ICONS: Partial<Record<string, IconShape>> = {
  archive: Archive,
  'check-square': SquareCheck,
  copy: Copy,
  'external-link': ExternalLink,
  eye: Eye,
  'file-plus': FilePlus,
  play: Play,
  search: Search,
  'sticky-note': StickyNote,
  trash: Trash,
}

export const captureActionIcon = ({ id, icon }: CaptureAction): IconShape =>
  id === 'add_to_brainstorm' ? Workflow : (ACTION_ICONS[icon] ?? Link)

interface KindLook {
  label: string
  icon: IconShape
}

const KINDS: Partial<Record<string, KindLook>> = {
  url: { label: 'URL', icon: Link },
  code: { label: 'Code', icon: Code },
  text: { label: 'Text', icon: FileText },
  image: { label: 'Image', icon: Image },
  pdf: { label: 'PDF', icon: FileText },
  video: { label: 'Video', icon: Video },
  audio: { label: 'Audio', icon: AudioLines },
}

/** A link is named after what it leads to. */
export const captureKindLook = ({ kind, preview }: InboxCapture): KindLook =>
  (kind === 'url' && KINDS[preview.mediaType ?? '']) || KINDS[kind] || { label: kind, icon: Link }
