/** Ids, each with those that it leads to. Only ids of the map count. */
export type Links = ReadonlyMap<string, readonly string[]>

function reversed(links: Links): Links {
  const back = new Map(Array.from(links.keys(), (id): [string, string[]] => [id, []]))
  for (const [id, others] of links) for (const other of others) back.get(other)?.push(id)
  return back
}

/** Returns an id and those that can be reached from it, the farthest first, except for ids that were seen before. */
function reach(links: Links, start: string, seen: Set<string>): string[] {
  const reached: string[] = []
  const way: { id: string; next: Iterator<string> }[] = []
  const enter = (id: string) => {
    const others = links.get(id)
    if (!others || seen.has(id)) return
    seen.add(id)
    way.push({ id, next: others.values() })
  }
  enter(start)
  for (let last = way.at(-1); last; last = way.at(-1)) {
    const step = last.next.next()
    if (step.done) reached.push(way.pop()!.id)
    else enter(step.value)
  }
  return reached
}

/** Returns all ids from which one can be reached, and that id itself. */
export const idsLeadingTo = (links: Links, id: string): Set<string> => new Set(reach(reversed(links), id, new Set()))

/** Gives ids the same circle when each leads to the other. Any other id is alone in its circle. */
export function circlesOf(links: Links): Map<string, string> {
  const circles = new Map<string, string>()
  // Of 100,000 tasks only a few depend on others, and only these can form a circle.
  const leading = new Map<string, readonly string[]>()
  for (const [id, others] of links) {
    circles.set(id, id)
    if (others.length > 0) leading.set(id, others)
  }
  const seen = new Set<string>()
  const order = [...leading.keys()].flatMap((id) => reach(leading, id, seen))
  const back = reversed(leading)
  seen.clear()
  for (const first of order.reverse()) for (const id of reach(back, first, seen)) circles.set(id, first)
  return circles
}
