import { CRON_WEEKDAY_NAMES } from './automation-choices.ts'

function timeText(hour: string, minute: string): string {
  const number = Number(hour)
  return `${number % 12 || 12}:${minute.padStart(2, '0')} ${number < 12 ? 'AM' : 'PM'}`
}

/** "Weekdays at 9:00 AM" for "0 9 * * 1-5". An expression that has no simple words is returned unchanged. */
export function describeCronSchedule(expression: string): string {
  const fields = expression.trim().split(/\s+/)
  const [minute = '', hours = '', day, month, weekday = ''] = fields
  if (fields.length !== 5 || day !== '*' || month !== '*') return expression

  const isPlain = /^\d+$/.test(minute) && /^\d+(,\d+)*$/.test(hours)
  if (isPlain) {
    const times = hours
      .split(',')
      .map((hour) => timeText(hour, minute))
      .join(' and ')
    if (weekday === '*') return `Daily at ${times}`
    if (weekday === '1-5') return `Weekdays at ${times}`
    if (/^[0-6]$/.test(weekday)) return `Every ${CRON_WEEKDAY_NAMES[Number(weekday)]} at ${times}`
  }
  if (minute !== '0' || weekday !== '*') return expression
  if (hours === '*') return 'Every hour'
  return hours.startsWith('*/') ? `Every ${hours.slice(2)} hours` : expression
}
