import type { TextRange } from '#editor/dialect/index.ts'

/** Ranges in order that do not overlap each other. */
export class SpanRanges<R extends TextRange> {
  readonly list: R[] = []

  /** The index of the first range that ends after a position. */
  indexAfter(position: number): number {
    let low = 0
    let high = this.list.length
    while (low < high) {
      const middle = (low + high) >> 1
      if (this.list[middle]!.to <= position) low = middle + 1
      else high = middle
    }
    return low
  }

  overlaps(from: number, to: number): boolean {
    const next = this.list[this.indexAfter(from)]
    return next !== undefined && next.from < to
  }

  add(range: R) {
    const last = this.list.at(-1)
    if (!last || last.to <= range.from) this.list.push(range)
    else this.list.splice(this.indexAfter(range.from), 0, range)
  }

  /** Takes out what starts from the first position on and ends up to the second. */
  removeInside(from: number, to: number) {
    const start = this.indexAfter(from)
    let end = start
    while (end < this.list.length && this.list[end]!.to <= to) end++
    if (end > start) this.list.splice(start, end - start)
  }
}
