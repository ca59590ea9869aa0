export function greetingForHour(hour: number): string {
  if (hour >= 5 && hour < 12) return 'Good morning'
  return hour >= 12 && hour < 18 ? 'Good afternoon' : 'Good evening'
}

export const streakMessage = (days: number): string =>
  days > 0 ? `You're on a ${days}-day streak. Keep going` : "Write in today's log to start a streak"
