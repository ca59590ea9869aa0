const KIB = 1024

/** Such as "1.5 KB". Large sizes stay in megabytes, so that several compare well. */
export function formatByteSize(bytes: number): string {
  if (bytes < KIB) return `${bytes} B`
  return bytes < KIB ** 2 ? `${(bytes / KIB).toFixed(1)} KB` : `${(bytes / KIB ** 2).toFixed(1)} MB`
}

/** Such as "1.5 KB" or "1.00 GB". */
export const formatStorageSize = (bytes: number | null | undefined): string =>
  bytes && bytes >= KIB ** 3 ? `${(bytes / KIB ** 3).toFixed(2)} GB` : formatByteSize(bytes || 0)
