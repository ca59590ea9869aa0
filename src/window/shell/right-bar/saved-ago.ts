import { localDateKey } from '#shared/paths/index.ts'

export function formatSavedAgo(modified: Date, now = Date.now()): string {
  const minutes = Math.max(0, Math.round((now - +modified) / 60_000))
  if (minutes < 1) return 'just now'
  if (minutes < 60) return `${minutes}m ago`
  const hours = Math.round(minutes / 60)
  return hours < 24 ? `${hours}h ago` : localDateKey(modified)
}
