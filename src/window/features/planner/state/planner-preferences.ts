import { localTextStorage } from '#core/platform/index.ts'

const { get, set } = localTextStorage

/** What a user chose last in this window; any other stored text counts as the default. */
const VIEW = 'yorv.planner.view'
const STATS = 'yorv.planner.stats'
const CREATE_KIND = 'yorv.planner.createKind'

export const readPlannerView = (): 'week' | 'day' => (get(VIEW) === 'day' ? 'day' : 'week')
export const writePlannerView = (view: 'week' | 'day'): void => void set(VIEW, view)

export const readPlannerStatsShown = (): boolean => get(STATS) === 'shown'
export const writePlannerStatsShown = (shown: boolean): void => void set(STATS, shown ? 'shown' : 'hidden')

export const readPlannerCreateKind = (): 'task' | 'event' => (get(CREATE_KIND) === 'task' ? 'task' : 'event')
export const writePlannerCreateKind = (kind: 'task' | 'event'): void => void set(CREATE_KIND, kind)
