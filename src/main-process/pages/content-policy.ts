/** Addresses outside the program that features need; what is not named is not reachable. */
export interface OutsideHosts {
  /** The hosts from which the analytics client loads its parts. */
  scripts?: string[]
  /** Style sheets of web fonts. */
  styles?: string[]
  /** Radio streams. */
  media?: string[]
  /** The sync service, as wss: addresses. */
  sockets?: string[]
}

/**
 * What the page may load. The vault's files come from the page's own server. The page can read all of them, so no script
 * from elsewhere may run in it.
 */
export function contentPolicy({ scripts = [], styles = [], media = [], sockets = [] }: OutsideHosts = {}): string {
  return Object.entries({
    'default-src': [],
    'script-src': ["'wasm-unsafe-eval'", ...scripts],
    'style-src': ["'unsafe-inline'", ...styles],
    'font-src': ['https:', 'data:'],
    'connect-src': ['https:', ...sockets],
    'media-src': ['blob:', ...media],
    'img-src': ['data:', 'blob:', 'https:'],
    'frame-src': ['https:', 'http:'],
    // No other site may show the page in a frame, where its buttons could be clicked unseen.
    'frame-ancestors': [],
  })
    .map(([name, sources]) => [name, "'self'", ...sources].join(' '))
    .join('; ')
}
