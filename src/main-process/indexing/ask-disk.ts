import { callJobs } from '#desktop/worker-jobs.ts'
import { lookAt, timesOf } from './look-at.ts'

const ITEMS_AT_ONCE = 20
/** If a disk takes longer for each item, several threads ask it. */
const SLOW_MS = 2
const HELPERS = 8
/** How long the threads stay after the last question. */
const REST_MS = 30_000

const jobs = { lookAt, timesOf }
const startHelper = () => callJobs<typeof jobs>('list-vault', null, ['lookAt', 'timesOf'])
type Helper = ReturnType<typeof startHelper>

let helpers: Helper[] = []
let asked = 0
let rest: NodeJS.Timeout | undefined

export const isDiskSlow = (): boolean => helpers.length > 0

function endHelpers(): void {
  for (const helper of helpers) void helper.close()
  helpers = []
}

/** Asks the disk about each item, as quickly as it allows. Only for a worker, since it hardly pauses. */
export async function askDisk<Item, Answer>(
  items: readonly Item[],
  ask: (item: Item) => Answer,
  jobOf: (helper: Helper) => (item: Item) => Promise<Answer>,
): Promise<Answer[]> {
  const answers: Answer[] = []
  while (answers.length < items.length && !isDiskSlow()) {
    const some = items.slice(answers.length, answers.length + ITEMS_AT_ONCE)
    const begun = performance.now()
    answers.push(...some.map(ask))
    if (performance.now() - begun > SLOW_MS * ITEMS_AT_ONCE) helpers = Array.from({ length: HELPERS }, startHelper)
  }
  if (!isDiskSlow()) return answers
  clearTimeout(rest)
  rest = setTimeout(endHelpers, REST_MS).unref()
  const later = items.slice(answers.length).map((item) => jobOf(helpers[asked++ % HELPERS]!)(item))
  return [...answers, ...(await Promise.all(later))]
}
