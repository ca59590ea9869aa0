import { addDaysToDate, dateFromToday, daysBetween, localDateKey, todayDateString } from '#shared/paths/index.ts'
import { replaceTypedCommand } from './replace-typed-command.ts'
import { inCategory, type SlashCommand, type SlashCommandContext } from './slash-command.ts'

export const slashInsertText = (context: SlashCommandContext, text: string): boolean =>
  replaceTypedCommand(context, text)

const inEnglish = (parts: Intl.DateTimeFormatOptions) => new Date().toLocaleDateString('en-US', parts)

const timeNow = () => new Date().toTimeString().slice(0, 5)

/** Returns the ISO week. It belongs to the year that contains its Thursday. */
export function isoWeekNumber(date: Date): number {
  const thursday = addDaysToDate(localDateKey(date), 4 - (date.getDay() || 7))
  return Math.floor(daysBetween(`${thursday.slice(0, 4)}-01-01`, thursday) / 7) + 1
}

export const TIME_COMMANDS: SlashCommand[] = inCategory('time', [
  {
    id: 'date',
    trigger: 'date',
    title: "Today's Date",
    icon: '📅',
    keywords: ['today', 'day', 'iso'],
    shortcut: 'YYYY-MM-DD',
    priority: 10,
    execute: (context) => slashInsertText(context, todayDateString()),
  },
  {
    id: 'date-long',
    trigger: 'datelong',
    title: 'Today (Long)',
    icon: '📅',
    keywords: ['today', 'full', 'formatted'],
    shortcut: 'Monday, Jan 1',
    execute: (context) =>
      slashInsertText(context, inEnglish({ weekday: 'long', month: 'long', day: 'numeric', year: 'numeric' })),
  },
  {
    id: 'time',
    trigger: 'time',
    title: 'Current Time',
    icon: '🕐',
    keywords: ['clock', 'now'],
    shortcut: 'HH:MM',
    priority: 9,
    execute: (context) => slashInsertText(context, timeNow()),
  },
  {
    id: 'datetime',
    trigger: 'datetime',
    title: 'Date & Time',
    icon: '🕐',
    keywords: ['timestamp', 'now'],
    shortcut: 'YYYY-MM-DD HH:MM',
    priority: 8,
    execute: (context) => slashInsertText(context, `${todayDateString()} ${timeNow()}`),
  },
  {
    id: 'now',
    trigger: 'now',
    title: 'Timestamp',
    icon: '⏲',
    keywords: ['timestamp', 'precise', 'seconds'],
    shortcut: 'ISO timestamp',
    priority: 7,
    execute: (context) => slashInsertText(context, new Date().toISOString().slice(0, 19).replace('T', ' ')),
  },
  {
    id: 'yesterday',
    trigger: 'yesterday',
    title: 'Yesterday',
    icon: '←',
    keywords: ['past', 'previous'],
    shortcut: '-1 day',
    execute: (context) => slashInsertText(context, dateFromToday(-1)),
  },
  {
    id: 'tomorrow',
    trigger: 'tomorrow',
    title: 'Tomorrow',
    icon: '→',
    keywords: ['future', 'next'],
    shortcut: '+1 day',
    execute: (context) => slashInsertText(context, dateFromToday(1)),
  },
  {
    id: 'week',
    trigger: 'week',
    title: 'Week Number',
    icon: 'W',
    keywords: ['iso', 'number'],
    shortcut: 'W##',
    execute: (context) => slashInsertText(context, `W${isoWeekNumber(new Date())}`),
  },
  {
    id: 'year',
    trigger: 'year',
    title: 'Current Year',
    icon: 'Y',
    keywords: ['yyyy'],
    shortcut: 'YYYY',
    execute: (context) => slashInsertText(context, String(new Date().getFullYear())),
  },
  {
    id: 'month',
    trigger: 'month',
    title: 'Current Month',
    icon: 'M',
    keywords: ['mm'],
    shortcut: 'Month name',
    execute: (context) => slashInsertText(context, inEnglish({ month: 'long' })),
  },
])
