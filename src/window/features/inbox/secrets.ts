import { hasRandomWord } from '#shared/urls/index.ts'

const NAMES =
  'passw(?:or)?d|passphrase|\\bpwd|secret|(?:api|access|private|secret)[ _-]?key|(?:access|auth|refresh|\\bid)[ _-]?token|\\bbearer'

const SECRETS = [
  // What is named as one: "password: …", "client_secret=…", "x-api-key: …".
  new RegExp(`(?:${NAMES})['"]?\\s*[:=]\\s*['"]?[^\\s'"<>(){}[\\]]{8}`, 'i'),
  /\b[A-Z0-9_]*(?:SECRET|TOKEN|PASSWORD|API_KEY|PRIVATE_KEY)[A-Z0-9_]*\s*=\s*['"]?[^\s'"<>(){}[\]]{8}/,
  /\bbearer\s+[\w./+=-]{20}/i,
  /-----BEGIN [A-Z ]*PRIVATE KEY/,
  // Keys that tell by their first letters what they open.
  /\bsk-(?:[A-Za-z0-9]{20}|(?=[\w-]*\d)(?=[\w-]*[A-Z])[\w-]{20})/,
  /\b(?:gh[pousr]_|github_pat_|glpat-|npm_|hf_|gsk_|whsec_|(?:sk|rk)_(?:live|test)_|shp(?:at|ca|pa|ss)_|dop_v1_)[\w-]{16}/,
  /\b(?:xox[a-z]-|xapp-)[A-Za-z0-9-]{20}/,
  /\b(?:AKIA|ASIA)[A-Z0-9]{16}\b/,
  /\bAIza[\w-]{30}/,
  // A signed token, whose first part is always JSON.
  /\beyJ[\w-]{8,}\.[\w-]{8,}\./,
  // The words that restore a wallet: 12, 15, 18, 21 or 24.
  /^\s*(?:[a-z]{3,8}\s+){11}(?:(?:[a-z]{3,8}\s+){3}){0,4}[a-z]{3,8}\s*$/,
  // Addresses that let in whoever knows them.
  /\bhooks\.slack\.com\/(?:services|workflows|triggers)\/\w/i,
  /\bdiscord(?:app)?\.com\/api\/(?:v\d+\/)?webhooks\/\d/i,
  /\bwebhook\.office\.com\/webhookb2\/\w/i,
  /\bhooks\.zapier\.com\/hooks\/catch\/\d/i,
  /\bapi\.telegram\.org\/bot\d/i,
  // An address with a password.
  /\b[a-z][a-z0-9+.-]{1,20}:\/\/[^\s/?#@:]*:[^\s/?#@]+@/i,
]

/** The same within an address, where it may be short. */
const SECRET_IN_LINK = new RegExp(`(?:${NAMES})=[^&#]`, 'i')

function decoded(text: string): string {
  try {
    return decodeURIComponent(text)
  } catch {
    return text
  }
}

/** Whether a text holds a password or a key, or is a link that tells its user's name. */
export function containsSecret(text: string): boolean {
  const word = text.trim()
  if (!/\s/.test(word) && URL.canParse(word)) {
    const { username, password } = new URL(word)
    if (username || password || [SECRET_IN_LINK, ...SECRETS].some((secret) => secret.test(decoded(word)))) return true
  }
  return SECRETS.some((secret) => secret.test(text))
}

/** Whether a text without blanks is rather a key than words: some languages write whole sentences without any. */
export const isBareKey = (word: string): boolean => /^[\x21-\x7e]+$/.test(word) && hasRandomWord(word)
