import type { BrainstormCardInput } from '#shared/brainstorm/index.ts'
import { findCapture, listCaptures } from '../inbox-capture-store.ts'
import { brainstormCardFor } from './brainstorm-card-for.ts'
import { findCaptureFile } from './capture-file.ts'

const MOST_CARDS = 8
/** Some may be left out. */
const MOST_READ = 80

/** The newest captures of the inbox as cards of a board. Each quick capture also has a note. */
export async function latestCaptureCards(
  vault: string | null,
  withQuickCaptures: boolean,
): Promise<BrainstormCardInput[]> {
  const recent = await listCaptures({ most: MOST_READ })
  const wanted = recent.filter(({ object }) => withQuickCaptures || object.source !== 'quick_capture')
  const whole = await Promise.all(wanted.slice(0, MOST_CARDS).map(({ id }) => findCapture(id)))
  const cards = whole.map(
    async (item) => item && brainstormCardFor(item, vault, await findCaptureFile(item.object, vault)),
  )
  return (await Promise.all(cards)).filter((card) => card !== null)
}
