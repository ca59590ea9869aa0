export interface ByteRange {
  start: number
  /** The last byte that belongs to it. */
  end: number
}

/** The single range that a "Range" header asks for, or the reason for refusing it. */
export function parseByteRange(header: string, size: number): ByteRange | string {
  const found = /^bytes=(\d*)-(\d*)$/.exec(header.trim())
  if (!found) return 'Invalid range'
  const [first, last] = [found[1] ?? '', found[2] ?? '']
  let start: number
  let end: number
  if (first === '') {
    const count = Number(last)
    if (!count || !Number.isFinite(count)) return 'Invalid range'
    start = Math.max(size - count, 0)
    end = size - 1
  } else {
    start = Number(first)
    end = last === '' ? size - 1 : Number(last)
  }
  if (!Number.isFinite(start) || !Number.isFinite(end) || end < start || start >= size) return 'Range not satisfiable'
  return { start, end: Math.min(end, size - 1) }
}
