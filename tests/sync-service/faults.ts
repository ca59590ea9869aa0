export type Fault =
  | { kind: 'refuse'; status: number; code: string; retryAfter?: number | string }
  | { kind: 'delay'; milliseconds: number }
  | { kind: 'redirect'; to: string }
  /** The line breaks before the service has done anything. */
  | { kind: 'cut-request' }
  /** The service does what was asked, but the answer is lost. */
  | { kind: 'cut-answer' }

interface Play<Endpoint> {
  fault: Fault
  /** The endpoint that fails. By default, all of them. */
  endpoint?: Endpoint
  /** The chance that a request fails. Without one, the fault occurs once; otherwise it lasts until it is stopped. */
  chance?: number
  seed?: number
}

/** The same seed gives the same faults for the same requests. */
export function seededRandom(seed: number) {
  let state = seed
  return () => {
    state = (state + 0x6d2b79f5) | 0
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state)
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32
  }
}

export function faultPlan<Endpoint extends string>() {
  const plays = new Set<Play<Endpoint> & { random: () => number }>()
  return {
    /** Returns a function that ends the fault. */
    play(play: Play<Endpoint>) {
      const entry = { ...play, random: seededRandom(play.seed ?? 1) }
      plays.add(entry)
      return () => void plays.delete(entry)
    },
    stop: () => plays.clear(),
    /** How many still wait for their request, or for chance. */
    left: () => plays.size,
    next(endpoint: Endpoint): Fault | undefined {
      for (const play of plays) {
        if (play.endpoint && play.endpoint !== endpoint) continue
        if (play.chance === undefined) plays.delete(play)
        else if (play.random() >= play.chance) continue
        return play.fault
      }
      return undefined
    },
  }
}
