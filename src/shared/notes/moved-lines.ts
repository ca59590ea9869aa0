import { changeBetween, inSameOrder, narrowChange, stretchesBetween } from './text-changes.ts'
import { wordsIn } from './words.ts'

const MOST_CHANGED_LINES = 300
const MOST_MOVES = 100
const wordsOf = (line: string): Set<string> => new Set(wordsIn(line))

/** For each line that occurs only once, where it is. */
function placesOf(lines: readonly string[]): Map<string, number | null> {
  const places = new Map<string, number | null>()
  for (const [place, line] of lines.entries()) if (line.trim()) places.set(line, places.has(line) ? null : place)
  return places
}

/** Returns where each line of the old text is now, also if somebody has written in it. Lines may be missing. */
function findLines(old: readonly string[], next: readonly string[]): Map<number, number> {
  const found = new Map<number, number>()
  const nextPlaces = placesOf(next)
  for (const [line, place] of placesOf(old)) {
    const nextPlace = nextPlaces.get(line) ?? null
    if (place !== null && nextPlace !== null) found.set(place, nextPlace)
  }
  const taken = new Set(found.values())
  const known = new Set(old)
  const changed = [...next.keys()].filter((place) => !taken.has(place) && !known.has(next[place]!))
  const present = new Set(next)
  const missing = [...old.keys()].filter((place) => old[place]!.trim() && !present.has(old[place]!))
  if (changed.length > MOST_CHANGED_LINES || missing.length > MOST_CHANGED_LINES) return found
  const changedWords = new Map(changed.map((place) => [place, wordsOf(next[place]!)]))
  for (const place of missing) {
    const words = wordsOf(old[place]!)
    const countCommon = (nextPlace: number) =>
      [...words].filter((word) => changedWords.get(nextPlace)?.has(word)).length
    // Most lines stay where they are.
    let best = (found.get(place - 1) ?? -1) + 1
    if (countCommon(best) * 3 <= words.size) {
      best = -1
      let most = words.size / 2
      for (const nextPlace of changedWords.keys()) {
        const common = countCommon(nextPlace)
        if (common > most) [best, most] = [nextPlace, common]
      }
    }
    if (best < 0) continue
    found.set(place, best)
    changedWords.delete(best)
  }
  return found
}

interface Line {
  text: string
  /** Its place in the old text; null for a new line. */
  line: number | null
}

interface Move {
  line: number
  /** The old line before it; null at the start. */
  after: number | null
}

/** A text that was made from an old one, with the places of the old lines in it. */
class Version {
  readonly #old: readonly string[]
  readonly #lines: Line[]

  constructor(old: readonly string[], text: string) {
    const lines = text.split('\n')
    const found = new Map([...findLines(old, lines)].map(([line, place]) => [place, line]))
    this.#old = old
    this.#lines = lines.map((text, place) => ({ text, line: found.get(place) ?? null }))
  }

  get moves(): Move[] {
    const kept = this.#lines.flatMap(({ line }) => line ?? [])
    const still = new Set(inSameOrder(kept, (line) => line))
    const moves = kept.flatMap((line, at) => (still.has(line) ? [] : [{ line, after: kept[at - 1] ?? null }]))
    // A list that was sorted, for example. Following it would take long.
    return moves.length > MOST_MOVES ? [] : moves
  }

  /** Old lines that are still there with other words. */
  get changed(): number[] {
    return this.#lines.flatMap(({ text, line }) => (line !== null && text !== this.#old[line] ? line : []))
  }

  /** Whether an old line is gone with all its words, and has no new one in its place. */
  isDeleted(line: number): boolean {
    const text = this.#old[line]!
    if (this.#placeOf(line) >= 0 || this.#lines.some((one) => one.text === text)) return false
    const behind = this.#lines.slice(this.#placeBehind(line)).find((one) => one.line !== null || one.text.trim())
    const words = new Set(wordsIn(text))
    const hasWords = (one: Line) => one.line === null && wordsIn(one.text).some((word) => words.has(word))
    return behind?.line !== null && !this.#lines.some(hasWords)
  }

  #placeOf(line: number): number {
    return this.#lines.findIndex((one) => one.line === line)
  }

  /** The place behind the old lines that stood before this one. */
  #placeBehind(line: number): number {
    const kept = new Set(this.#lines.map((one) => one.line))
    let before = line - 1
    while (before >= 0 && !kept.has(before)) before--
    return before < 0 ? 0 : this.#placeOf(before) + 1
  }

  /** Moves a line as somebody else did. */
  move({ line, after }: Move): void {
    const place = this.#placeOf(line)
    if (place < 0 || (after !== null && this.#placeOf(after) < 0)) return
    const moved = this.#lines.splice(place, 1)
    this.#lines.splice(after === null ? 0 : this.#placeOf(after) + 1, 0, ...moved)
  }

  putBack(line: number): void {
    this.#lines.splice(this.#placeBehind(line), 0, { text: this.#old[line]!, line })
  }

  toString(): string {
    return this.#lines.map(({ text }) => text).join('\n')
  }
}

/** Whether lines may have been moved or deleted, and not only written or changed. */
const losesLines = (old: string, next: string): boolean =>
  stretchesBetween(old, next).some((stretch) => {
    const { from, to } = narrowChange(old, stretch)
    return old.slice(from, to).includes('\n')
  })

/**
 * Whoever writes in a line goes on there when somebody else moves or deletes it. Returns the three texts with these
 * lines in the same places, so that only words are left to be joined.
 */
export function alignLines(old: string, mine: string, theirs: string): { old: string; mine: string; theirs: string } {
  if (![mine, theirs].some((text) => losesLines(old, text))) return { old, mine, theirs }
  const changes = [mine, theirs].map((text) => changeBetween(old, text))
  // A long text takes its time, so only the part with all changes is compared.
  const start = old.slice(0, Math.min(...changes.map(({ from }) => from))).lastIndexOf('\n') + 1
  const end = Math.max(...changes.map(({ to }) => to))
  const behind = old.length - (end + old.slice(end).search(/\n|$/))
  const partOf = (text: string) => text.slice(start, text.length - behind)
  const lines = partOf(old).split('\n')
  const [before, my, their] = [old, mine, theirs].map((text) => new Version(lines, partOf(text))) as [
    Version,
    Version,
    Version,
  ]
  const [myChanges, theirChanges] = [my.changed, their.changed]
  for (const line of myChanges) if (their.isDeleted(line)) their.putBack(line)
  for (const line of theirChanges) if (my.isDeleted(line)) my.putBack(line)
  const theirMoves = their.moves
  const moved = new Set(theirMoves.map(({ line }) => line))
  // A line that both have moved goes where they have put it.
  const myMoves = my.moves.filter(({ line }) => !moved.has(line))
  for (const move of theirMoves) for (const version of [before, my]) version.move(move)
  for (const move of myMoves) for (const version of [before, their]) version.move(move)
  const whole = (part: Version) => `${old.slice(0, start)}${part}${old.slice(old.length - behind)}`
  return { old: whole(before), mine: whole(my), theirs: whole(their) }
}
