const FUSION = 60

/** Fuses rankings: an entry's score is the higher, the nearer it is to the top of each list. Null keeps a place free. */
export function scoresOf<Entry>(...lists: (readonly (Entry | null)[])[]): Map<Entry, number> {
  const scores = new Map<Entry, number>()
  for (const list of lists)
    for (const [at, entry] of list.entries())
      if (entry !== null) scores.set(entry, (scores.get(entry) ?? 0) + 1 / (FUSION + 1 + at))
  return scores
}
