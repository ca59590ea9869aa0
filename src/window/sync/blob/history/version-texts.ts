import { dateFormat } from '#core/language/index.ts'

const KIB = 1024

export function formatVersionSize(bytes: number | null | undefined): string {
  if (!bytes || !Number.isFinite(bytes)) return '0 B'
  if (bytes < KIB) return `${bytes} B`
  return bytes < KIB ** 2 ? `${(bytes / KIB).toFixed(1)} KB` : `${(bytes / KIB ** 2).toFixed(1)} MB`
}

export const formatVersionTimestamp: (time: number) => string = dateFormat({
  month: 'short',
  day: 'numeric',
  year: 'numeric',
  hour: 'numeric',
  minute: '2-digit',
})
