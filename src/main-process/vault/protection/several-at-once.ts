/** For work that reads each file as a whole. */
export const READ_AT_ONCE = 8

/** After a failure it begins with no other item, and throws once all that it has begun with are done. */
export async function severalAtOnce<Item>(
  items: readonly Item[],
  count: number,
  work: (item: Item) => Promise<unknown>,
): Promise<void> {
  const left = items.values()
  const failures: unknown[] = []
  async function goOn() {
    for (const item of left) {
      await work(item).catch((error) => failures.push(error))
      if (failures.length > 0) return
    }
  }
  await Promise.all(Array.from({ length: count }, goOn))
  if (failures.length > 0) throw failures[0]
}
