/** English words that say nothing about a note, and what apostrophes leave of them. */
const STOP_WORDS = new Set(
  `a about above across after again against all almost along already also although always am among an and another any
  anyone anything are aren around as at away back be became because become been before behind being below between
  beyond both but by can cannot could couldn did didn do does doesn doing don done down during each either else enough
  etc even ever every everyone everything few first for from further get gets getting give given go goes going gone got
  had hadn has hasn have haven having he hence her here hers herself him himself his how however i if in indeed instead
  into is isn it its itself just last least less let like ll made make makes many may maybe me might mine more most
  much must my myself near need needs neither never next no nobody none nor not nothing now of off often on once one
  only onto or other others otherwise ought our ours ourselves out over own per perhaps please quite rather re really
  same see seem seems several shall she should shouldn since so some someone something sometimes still such take than
  that the their theirs them themselves then there therefore these they thing things this those though through thus to
  together too toward towards two under unless until up upon us use used uses using ve very via want was wasn way we
  well were weren what whatever when where whether which while who whoever whole whom whose why will with within
  without won would wouldn yes yet you your yours yourself yourselves`.split(/\s+/),
)

/** A tag such as "#if", from a line of code, would be found in every other note. */
export const isTelling = (word: string): boolean => word.length >= 2 && !STOP_WORDS.has(word.toLowerCase())

/** Words that may become tags. */
export const isTagWord = (word: string): boolean => word.length >= 3 && isTelling(word)

/** Every task and daily note has one, and no two notes belong together by it. */
const DATE = /^\d+(?:-+\d+)+$/

/** The words of a text in lower case. Letters of every language count, or "Übung" would suggest "bung". */
export function tokenizeForTags(text: string): string[] {
  const words = text.toLowerCase().match(/[\p{L}\p{M}\p{N}]+(?:-+[\p{L}\p{M}\p{N}]+)*/gu) ?? []
  return words.filter((word) => word.length >= 3 && !STOP_WORDS.has(word) && !DATE.test(word))
}

export function slugifyTag(text: string): string {
  return text
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}\s/-]/gu, '')
    .trim()
    .replace(/\s+/g, '-')
}

/** Drops what surrounds or interrupts a word, such as brackets and emphasis. */
export function bareWord(word: string): string {
  return word.replace(/[^\p{L}\p{M}\p{N}-]/gu, '')
}
