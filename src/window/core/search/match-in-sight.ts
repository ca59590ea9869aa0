const MOST_BEFORE = 30

/**
 * For entries of a few lines. Takes a text in parts, of which every second one is a match, and cuts what would push the
 * first match out of sight.
 */
export function matchInSight([before = '', ...rest]: readonly string[]): string[] {
  if (!rest.length || before.length <= MOST_BEFORE) return [before, ...rest]
  return [before.slice(-MOST_BEFORE).replace(/^\S*\s+(?=\S)/, '…'), ...rest]
}
