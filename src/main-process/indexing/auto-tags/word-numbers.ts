const LEAST_SLOTS = 1024
/** Each slot holds two hashes and the word's number plus one, or 0 if it is free. */
const SLOT = 4

/**
 * Numbers words from 0 on. It stores two hashes of each word instead of its text, which would take most of the memory
 * and time.
 */
export class WordNumbers {
  private slots = new Int32Array(LEAST_SLOTS * SLOT)
  private count = 0

  /** Undefined for an unknown word. */
  find(first: number, second: number): number | undefined {
    const number = this.slots[this.placeOf(first, second) + 2]!
    return number === 0 ? undefined : number - 1
  }

  findOrAdd(first: number, second: number): number {
    const place = this.placeOf(first, second)
    const number = this.slots[place + 2]!
    if (number > 0) return number - 1
    this.slots.set([first, second, ++this.count], place)
    if (this.count * SLOT * 2 > this.slots.length) this.grow()
    return this.count - 1
  }

  /** The index of the word's slot, or of the free slot where it belongs. */
  private placeOf(first: number, second: number): number {
    const { slots } = this
    const last = slots.length - SLOT
    let place = (first * SLOT) & last
    while (slots[place + 2] !== 0 && (slots[place] !== first || slots[place + 1] !== second))
      place = (place + SLOT) & last
    return place
  }

  private grow(): void {
    const old = this.slots
    this.slots = new Int32Array(old.length * 2)
    for (let at = 0; at < old.length; at += SLOT) {
      if (old[at + 2] !== 0) this.slots.set(old.subarray(at, at + SLOT), this.placeOf(old[at]!, old[at + 1]!))
    }
  }
}
