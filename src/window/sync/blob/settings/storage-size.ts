const KIB = 1024

/** Such as "1.5 KB" or "1.00 GB". */
export function formatStorageSize(bytes: number | null | undefined): string {
  if (!bytes || !Number.isFinite(bytes)) return '0 B'
  if (bytes < KIB) return `${bytes} B`
  if (bytes < KIB ** 2) return `${(bytes / KIB).toFixed(1)} KB`
  if (bytes < KIB ** 3) return `${(bytes / KIB ** 2).toFixed(1)} MB`
  return `${(bytes / KIB ** 3).toFixed(2)} GB`
}
