/** An address that a board may show; null for files, for our own pages and for whatever is none. */
export function framedAddress(address: string, ownHost = location.hostname): string | null {
  if (!URL.canParse(address)) return null
  const { protocol, hostname, href } = new URL(address)
  const isOwn = hostname.replace(/\.$/, '') === ownHost
  return /^https?:$/.test(protocol) && !isOwn ? href : null
}
