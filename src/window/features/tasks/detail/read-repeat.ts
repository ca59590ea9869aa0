import type { PlannerTimeFormat } from '#core/planner/index.ts'
import { firstOccurrence, isRepeatRule, type TaskChange, type TaskInfo } from '#core/tasks/index.ts'
import { withTaskTime, type TaskTime } from '#shared/markdown/index.ts'
import { todayDateString } from '#shared/paths/index.ts'
import { DAILY, extractRepeatPhrase } from '../quick-add/extract-repeat-phrase.ts'
import { parseTimeRange } from '../quick-add/parse-time-range.ts'

interface TypedRepeat {
  rule: string
  /** The day that the text names, if the rule can't contain it: "every 24 December". */
  first: string | null
  time: TaskTime | null
}

/**
 * Reads "every day at 9" as it is read in a new task, and "weekly", which is also a word in the text of one. Returns null if
 * the text says more than that, or something else.
 */
export function readRepeat(text: string, clock: PlannerTimeFormat): TypedRepeat | null {
  const { rule, first, rest } = extractRepeatPhrase(text)
  if (rule === null && isRepeatRule(text)) return { rule: text, first: null, time: null }
  const { time, rest: left } = parseTimeRange(rest, rest, clock)
  const unread = left.replace(DAILY, '')
  // A task's line holds no other characters in its rule.
  return rule === null || unread.trim() || /[^A-Za-z0-9, !]/.test(rule) ? null : { rule, first, time }
}

/** Without a date, a repeating task would come back on the same day whenever it is done. */
export function repeatChange({ fields, description }: TaskInfo, { rule, first, time }: TypedRepeat): TaskChange {
  const hasDate = fields.due ?? fields.scheduled ?? fields.start
  const due = first ?? (hasDate ? null : firstOccurrence(rule, todayDateString()))
  return {
    recurrence: rule,
    ...(due && { due_date: due }),
    ...(time && { text: withTaskTime(description, time) }),
  }
}
