/**
 * For entries of a few lines. Takes a text in parts, of which every second one is a match, and cuts what would push the
 * first match out of sight: more than `most` characters before it.
 */
export function matchInSight([before = '', ...rest]: readonly string[], most = 30): string[] {
  if (!rest.length || before.length <= most) return [before, ...rest]
  return [before.slice(-most).replace(/^\S*\s+(?=\S)/, '…'), ...rest]
}
