import { Archive, File, FileText, Film, Image, Music } from 'lucide-react'
import type { IconShape } from '#core/ui/index.ts'

interface KindLook {
  icon: IconShape
  tint: string
}

const looks: Record<string, KindLook> = {
  document: { icon: FileText, tint: 'var(--danger)' },
  image: { icon: Image, tint: 'var(--success)' },
  archive: { icon: Archive, tint: 'var(--warning)' },
  audio: { icon: Music, tint: 'var(--syntax-keyword)' },
  video: { icon: Film, tint: 'oklch(from #ec4899 clamp(var(--l-min), l, var(--l-max)) c h)' },
  text: { icon: FileText, tint: 'var(--info)' },
}

export const attachmentKindLook = (kind: string): KindLook => looks[kind] ?? { icon: File, tint: 'var(--text-3)' }

const UNITS = ['KB', 'MB', 'GB']

export function formatAttachmentSize(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`
  const power = Math.min(Math.floor(Math.log2(bytes) / 10), UNITS.length)
  return `${(bytes / 1024 ** power).toFixed(1)} ${UNITS[power - 1]}`
}
