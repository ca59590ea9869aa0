import { readFile } from 'node:fs/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { extname, join, normalize } from 'node:path'

export type PageHandler = (request: IncomingMessage, response: ServerResponse) => void | Promise<void>

const types: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.map': 'application/json',
  '.wasm': 'application/wasm',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.webp': 'image/webp',
  '.ico': 'image/x-icon',
  '.woff2': 'font/woff2',
  '.woff': 'font/woff',
  '.ttf': 'font/ttf',
}

/** With a hash in its name a file never changes: the browser keeps it, with its compiled code, and asks no more. */
const hashed = /^\/assets\/.*-[\w-]{8}\.\w+$/

/**
 * The built page. Files go out as they lie on disk: on the way to the same machine unpacking takes longer than it saves.
 * `bridgeTag` brings the bridge into the start page before the page's own code.
 */
export function servePageFolder(folder: string, policy: string, bridgeTag: string): PageHandler {
  return async (request, response) => {
    if (request.method !== 'GET' && request.method !== 'HEAD') {
      response.writeHead(405).end()
      return
    }
    try {
      const path = normalize(decodeURIComponent((request.url ?? '/').split('?', 1)[0] ?? '/'))
      const name = path === '/' ? '/index.html' : path
      if (/(?:^|[/\\])\.\.(?:[/\\]|$)|\0/.test(name))
        throw Object.assign(new Error('Outside the page'), { code: 'ENOENT' })
      let body: Buffer | string = await readFile(join(folder, name))
      if (name === '/index.html') {
        body = body.toString().replace(/<head[^>]*>/i, (head) => head + bridgeTag)
        response.setHeader('Content-Security-Policy', policy)
      }
      response.writeHead(200, {
        'Content-Type': types[extname(name)] ?? 'application/octet-stream',
        'Content-Length': Buffer.byteLength(body),
        'Cache-Control': hashed.test(name) ? 'public, max-age=31536000, immutable' : 'no-cache',
      })
      response.end(request.method === 'HEAD' ? undefined : body)
    } catch (error) {
      const { code } = error as NodeJS.ErrnoException
      const missing = code === 'ENOENT' || code === 'EISDIR' || code === 'ENOTDIR' || error instanceof URIError
      if (!missing) console.error('[PageServer] Could not read a file of the page:', error)
      response.writeHead(missing ? 404 : 500).end()
    }
  }
}
