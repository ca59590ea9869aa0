import { daysBetween, todayDateString } from '#shared/paths/index.ts'

const PROMPTS = [
  'What did you leave unsaid today?',
  'What surprised you this week?',
  'What have you been putting off, and what makes it heavy?',
  'Who came to your mind today without a reason?',
  'What did you make room for this week?',
  'What were you wrong about lately?',
  'What would you tell a friend who had a day like yours?',
  'Which moment of today would you like to keep?',
  'What took more of your energy than it deserved?',
  'What did you learn today that you did not look for?',
  'When did you last feel at ease this week?',
  'What did you say yes to that you meant as a no?',
  'What small thing went better than you expected?',
  'What are you carrying into tomorrow that could stay here?',
  'Whose help made your week easier?',
] as const

/** Another one each day. */
export function reflectionPromptOfDay(today = todayDateString()): string {
  const dayOfYear = daysBetween(`${Number(today.slice(0, 4)) - 1}-12-31`, today)
  return PROMPTS[dayOfYear % PROMPTS.length]!
}
