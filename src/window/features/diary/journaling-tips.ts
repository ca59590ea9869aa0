import { DAY_MS } from '#shared/paths/index.ts'

const JOURNALING_FACTS = [
  'Students who wrote about difficult experiences for 15 minutes on four days went to the doctor less often in the following months. (Pennebaker & Beall, 1986, Journal of Abnormal Psychology)',
  'People who noted each week what they were grateful for felt better about their lives than those who noted what had annoyed them. (Emmons & McCullough, 2003, Journal of Personality and Social Psychology)',
  'Writing a to-do list for the next days before going to bed helped people fall asleep sooner than writing about what they had done. (Scullin et al., 2018, Journal of Experimental Psychology: General)',
  'Students who wrote about their thoughts and feelings had more working memory to spare some weeks later. (Klein & Boals, 2001, Journal of Experimental Psychology: General)',
  'Those who spent the last 15 minutes of their working day writing down what they had learned did better in the final test of their training. (Di Stefano et al., 2014, Harvard Business School)',
] as const

/** Changes at midnight UTC. */
export const tipNumber = (): number => Math.floor(Date.now() / DAY_MS)

export const tipOf = (day: number): string => JOURNALING_FACTS[day % JOURNALING_FACTS.length]!
