import { WEEKDAY_NAMES } from '#shared/paths/index.ts'

/** What is read out of a text is a word of its own: white space follows, or punctuation and then white space. */
export const MARKER_END = String.raw`(?=[,.;:!?…،؛؟、。，！？]*(?:\s|$))`

/** Matches any of these forms where it stands as words of its own. */
export const wordsFrom = (...forms: string[]) => new RegExp(`(?<!\\S)(?:${forms.join('|')})${MARKER_END}`, 'iu')

const LINKING_WORDS =
  'about|after|and|as|at|before|but|by|during|for|from|if|in|near|on|or|over|sharp|so|then|this|to|tonight|unless|until|via|when|while|with|without'

/** No other word follows, or one that goes on with the sentence: "at 3 with Bo", but not "at 20 euros" or "at 20 €". */
export const PHRASE_END = String.raw`(?!\s+(?!(?:${LINKING_WORDS})\b)[\p{L}\p{Sc}%°])`

/** Every beginning of a name that says which day is meant. */
export const WEEKDAY_BEGINNINGS = WEEKDAY_NAMES.flatMap((name) =>
  Array.from(name.slice(2), (_, more) => name.slice(0, more + 3)),
)
  .concat('weds')
  .join('|')
export const weekdayOf = (beginning: string) =>
  WEEKDAY_NAMES.find((name) => name.startsWith(beginning.slice(0, 3).toLowerCase()))!

export const MONTH =
  '(?:jan(?:uary)?|feb(?:ruary)?|mar(?:ch)?|apr(?:il)?|may|june?|july?|aug(?:ust)?|sept?(?:ember)?|oct(?:ober)?|nov(?:ember)?|dec(?:ember)?)\\.?'
export const DAY = '(?:0?[1-9]|[12]\\d|3[01])'

/** Behind these words stands a day on which something else is: "book a table for Friday". */
export const FOR_ANOTHER = 'since|for|to|until|till|through|before|after|about|of|than'

/** "Tomorrow morning" without its day is "in the morning". */
export const withoutDay = (behind: string): string =>
  behind.replace(PART_OF_DAY_FIRST, (_, part?: string, point?: string) => (part ? ` in the ${part}` : ` at ${point}`))
const PART_OF_DAY_FIRST = new RegExp(
  String.raw`^\s*(?:(morning|afternoon|evening)|(night|noon|midnight))${MARKER_END}${PHRASE_END}`,
  'iu',
)
