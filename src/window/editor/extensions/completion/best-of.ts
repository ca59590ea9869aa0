/** The first few as a full sort would give them, at little more than one comparison for each of the rest. */
export function bestOf<Item>(
  items: Iterable<Item>,
  limit: number,
  compare: (one: Item, other: Item) => number,
): Item[] {
  const best: Item[] = []
  for (const item of items) {
    if (best.length === limit && compare(item, best[limit - 1]!) >= 0) continue
    let place = best.length
    while (place > 0 && compare(item, best[place - 1]!) < 0) place--
    best.splice(place, 0, item)
    if (best.length > limit) best.pop()
  }
  return best
}
