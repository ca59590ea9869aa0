import { Brain, Calendar, Tags, type LucideIcon } from 'lucide-react'

type PresetCategory = 'morning' | 'evening' | 'weekday' | 'weekly' | 'interval'

export interface SchedulePreset {
  id: string
  label: string
  /** Minute, hour, day of month, month and day of week, in local time. */
  cron: string
  description: string
  category: PresetCategory
}

const preset = (
  category: PresetCategory,
  id: string,
  label: string,
  cron: string,
  description: string,
): SchedulePreset => ({ id, label, cron, description, category })

export const AUTOMATION_SCHEDULE_PRESETS: readonly SchedulePreset[] = [
  preset('morning', 'morning-6', 'Every morning at 6am', '0 6 * * *', 'Daily at 6:00 AM'),
  preset('morning', 'morning-7', 'Every morning at 7am', '0 7 * * *', 'Daily at 7:00 AM'),
  preset('morning', 'morning-8', 'Every morning at 8am', '0 8 * * *', 'Daily at 8:00 AM'),
  preset('morning', 'morning-9', 'Every morning at 9am', '0 9 * * *', 'Daily at 9:00 AM'),
  preset('evening', 'evening-5', 'Every evening at 5pm', '0 17 * * *', 'Daily at 5:00 PM'),
  preset('evening', 'evening-6', 'Every evening at 6pm', '0 18 * * *', 'Daily at 6:00 PM'),
  preset('evening', 'evening-8', 'Every evening at 8pm', '0 20 * * *', 'Daily at 8:00 PM'),
  preset('evening', 'evening-10', 'Every evening at 10pm', '0 22 * * *', 'Daily at 10:00 PM'),
  preset('weekday', 'weekday-9', 'Every weekday at 9am', '0 9 * * 1-5', 'Mon-Fri at 9:00 AM'),
  preset('weekday', 'weekday-5pm', 'Every weekday at 5pm', '0 17 * * 1-5', 'Mon-Fri at 5:00 PM'),
  preset('weekly', 'monday-9', 'Every Monday at 9am', '0 9 * * 1', 'Monday at 9:00 AM'),
  preset('weekly', 'friday-3', 'Every Friday at 3pm', '0 15 * * 5', 'Friday at 3:00 PM'),
  preset('weekly', 'sunday-7', 'Every Sunday at 7pm', '0 19 * * 0', 'Sunday at 7:00 PM'),
  preset('interval', 'hourly', 'Every hour', '0 * * * *', 'On the hour'),
  preset('interval', 'every-4h', 'Every 4 hours', '0 */4 * * *', 'Every 4 hours'),
  preset('interval', 'twice-daily', 'Twice a day (8am & 8pm)', '0 8,20 * * *', '8:00 AM and 8:00 PM'),
]

/** The index is the number of the day in a schedule. */
export const CRON_WEEKDAY_NAMES = [
  'Sunday',
  'Monday',
  'Tuesday',
  'Wednesday',
  'Thursday',
  'Friday',
  'Saturday',
] as const

export type AutomationAction = 'create_daily_note' | 'ai_brief' | 'auto_tag'

export const AUTOMATION_ACTIONS: Readonly<
  Record<AutomationAction, { label: string; description: string; icon: LucideIcon }>
> = {
  create_daily_note: {
    label: 'Create Daily Note',
    description: "Automatically creates today's daily note from your template",
    icon: Calendar,
  },
  ai_brief: {
    label: 'Generate Brief',
    description: 'Generate a knowledge brief summarizing your vault activity',
    icon: Brain,
  },
  auto_tag: {
    label: 'Auto-Tag Notes',
    description: 'Run heuristic tagging on untagged notes in your vault',
    icon: Tags,
  },
}
