/**
 * Returns the address if a board may show its page in a frame. Returns null for files, for Yorv's own pages and for
 * invalid addresses.
 */
export function framedAddress(address: string, ownHost = location.hostname): string | null {
  if (!URL.canParse(address)) return null
  const { protocol, hostname, href } = new URL(address)
  const isOwn = hostname.replace(/\.$/, '') === ownHost
  return /^https?:$/.test(protocol) && !isOwn ? href : null
}
