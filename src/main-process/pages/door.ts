import { randomBytes, timingSafeEqual } from 'node:crypto'
import type { IncomingMessage } from 'node:http'

/** The page's address inside the program's own windows, whatever port the server found. */
export const pageHost = 'yorv.localhost'

export interface Door {
  /** Opens the door once. */
  newKey(): string
  /** The cookie for a request with a key that was not used yet, else null. */
  enter(key: string | null): string | null
  /** Whether a request comes from a page of ours; sockets must also name their origin. */
  admits(request: IncomingMessage, kind: 'request' | 'socket'): boolean
  /** The part of `admits` that holds before there is a cookie. */
  knowsHost(request: IncomingMessage): boolean
}

const newSecret = () => randomBytes(32).toString('base64url')

/**
 * Only pages that came in by a key are answered, so that neither a web page in the user's browser nor another
 * user of the machine reaches the notes. The port in the cookie's name keeps two running programs apart.
 */
export function createDoor(port: number, secret = newSecret()): Door {
  const cookieName = `yorv-${port}`
  const cookie = Buffer.from(secret)
  const keys = new Set<string>()
  const hosts = [pageHost, `${pageHost}:${port}`]

  const knowsHost = ({ headers }: IncomingMessage) => hosts.includes(headers.host ?? '')

  const hasCookie = ({ headers }: IncomingMessage) =>
    (headers.cookie ?? '').split(/; */).some((pair) => {
      if (!pair.startsWith(`${cookieName}=`)) return false
      const value = Buffer.from(pair.slice(cookieName.length + 1))
      return value.length === cookie.length && timingSafeEqual(value, cookie)
    })

  /** Browsers leave the origin out of plain requests for images and the like, but then say where they come from. */
  const isOwnOrigin = ({ headers }: IncomingMessage, kind: 'request' | 'socket') => {
    const { origin, host } = headers
    const site = headers['sec-fetch-site']
    if (site !== undefined && site !== 'same-origin' && site !== 'none') return false
    return origin === undefined ? kind === 'request' : origin === `http://${host}`
  }

  return {
    newKey() {
      const key = newSecret()
      keys.add(key)
      return key
    },
    enter: (key) =>
      key !== null && keys.delete(key) ? `${cookieName}=${secret}; Path=/; HttpOnly; SameSite=Strict` : null,
    admits: (request, kind) => knowsHost(request) && isOwnOrigin(request, kind) && hasCookie(request),
    knowsHost,
  }
}
