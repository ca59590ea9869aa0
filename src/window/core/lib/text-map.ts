interface Entry<Value> {
  key: string
  value: Value
  /** Another one with the same hash. */
  next: Entry<Value> | undefined
}

/** Small enough for the engine to hold without an object of its own. */
function hashOf(text: string): number {
  let hash = 0
  for (let at = 0; at < text.length; at++) hash = Math.imul(hash ^ text.charCodeAt(at), 0x01000193)
  return hash >> 2
}

/**
 * A map for as many keys as a vault has notes. The engine files every text that a `Map` or `Set` is asked about in one
 * table, and stops the page to go through that whenever it collects garbage: 20 ms for each 100,000.
 */
export class TextMap<Value> {
  readonly #entries = new Map<number, Entry<Value>>()
  #size = 0
  /** Completion asks for them at every key. */
  #keys: string[] | null = null

  get size(): number {
    return this.#size
  }

  get(key: string): Value | undefined {
    return this.#find(key, hashOf(key))?.value
  }

  set(key: string, value: Value): void {
    const hash = hashOf(key)
    const known = this.#find(key, hash)
    if (known) return void (known.value = value)
    this.#entries.set(hash, { key, value, next: this.#entries.get(hash) })
    this.#size++
    this.#keys = null
  }

  delete(key: string): void {
    const hash = hashOf(key)
    let before: Entry<Value> | undefined
    for (let entry = this.#entries.get(hash); entry; before = entry, entry = entry.next) {
      if (entry.key !== key) continue
      if (before) before.next = entry.next
      else if (entry.next) this.#entries.set(hash, entry.next)
      else this.#entries.delete(hash)
      this.#size--
      this.#keys = null
      return
    }
  }

  /** In no particular order. */
  keys(): readonly string[] {
    if (this.#keys) return this.#keys
    const keys: string[] = []
    for (const first of this.#entries.values()) {
      for (let entry: Entry<Value> | undefined = first; entry; entry = entry.next) keys.push(entry.key)
    }
    return (this.#keys = keys)
  }

  #find(key: string, hash: number): Entry<Value> | undefined {
    let entry = this.#entries.get(hash)
    while (entry && entry.key !== key) entry = entry.next
    return entry
  }
}
