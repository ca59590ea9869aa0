import { open, stat } from 'node:fs/promises'
import { isAbsolute, relative, resolve } from 'node:path'
import { Readable } from 'node:stream'
import { buffer } from 'node:stream/consumers'
import { assetPlaces } from '#shared/asset-address.ts'
import { isLockedFilePath, LOCKED_FILE_SUFFIX, stripLockedSuffix } from '#shared/paths/file-kinds.ts'
import { assetMimeType, isExecutableAsset } from './asset-types.ts'
import { parseByteRange } from './byte-range.ts'

interface AssetRequest {
  /** "yorv-asset://vault/Images/x.png" */
  url: string
  headers: { range?: string; 'if-range'?: string | string[]; 'sec-fetch-dest'?: string | string[] }
}

interface AssetResponse {
  status: number
  headers: Record<string, string>
  /** Files are streamed: players ask for whole recordings and stop reading soon. */
  body: string | Readable
}

export type AssetHandler = (request: AssetRequest) => Promise<AssetResponse>

const plain = (status: number, body: string, headers: Record<string, string> = {}): AssetResponse => ({
  status,
  // The address alone may hold words of a protected note.
  headers: { 'Content-Type': 'text/plain', 'Cache-Control': 'no-store', ...headers },
  body,
})

export interface AssetSource {
  getVaultPath(): string | null
  /** The open content of a protected file; it must not get onto the disk. No bytes while it is locked. */
  readProtectedBytes(path: string): Promise<{ handled: boolean; bytes?: Uint8Array | null }>
}

/** Serves the files of the open vault, and nothing outside it. */
export function createAssetHandler({ getVaultPath, readProtectedBytes }: AssetSource): AssetHandler {
  return async (request) => {
    try {
      const vault = getVaultPath()
      if (!vault) return plain(404, 'No vault configured')
      const asset = await findAsset(vault, request.url)
      if (!asset) return plain(403, 'Forbidden')
      const { file, exists } = asset
      const name = stripLockedSuffix(file)
      // The address itself may end otherwise: "drawing.svg/." is the same file.
      if (isExecutableAsset(name)) {
        console.warn('[Protocol] Refused executable asset:', file)
        return plain(403, 'Forbidden')
      }
      if (!exists) {
        console.warn('[Protocol] File not found:', file, '(from URL:', request.url, ')')
        return plain(404, 'Not found')
      }
      const isProtected = isLockedFilePath(file)
      // Opened in a tab of its own, it would come to lie readable among the downloads.
      if (isProtected && request.headers['sec-fetch-dest'] === 'document') return plain(403, 'This file is protected')
      const content = isProtected ? await openProtected(file, readProtectedBytes) : await openPlain(file)
      return content ? await serveContent(content, assetMimeType(name), request) : plain(423, 'Locked')
    } catch (error) {
      console.error('[Protocol] Error serving asset:', error)
      return plain(500, 'Internal error')
    }
  }
}

/** The file of the vault that an address means, also when it is protected by now; null for all that lies outside. */
export async function findAsset(vault: string, url: string): Promise<{ file: string; exists: boolean } | null> {
  const places = assetPlaces(url).map((path) => resolve(vault, path))
  const inVault = relative(vault, places[0]!)
  if (/^\.\.(?:[/\\]|$)/.test(inVault) || isAbsolute(inVault)) return null
  for (const file of places.flatMap((place) => [place, place + LOCKED_FILE_SUFFIX]))
    if (await isFile(file)) return { file, exists: true }
  return { file: places[0]!, exists: false }
}

/** Throws for anything else that bears the name: opening a pipe, say, would never end. */
async function isFile(file: string): Promise<boolean> {
  try {
    if (!(await stat(file)).isFile()) throw new Error(`Not a file: ${file}`)
    return true
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException
    if (code === 'ENOENT' || code === 'ENOTDIR' || code === 'ENAMETOOLONG') return false
    throw error
  }
}

interface Content {
  size: number
  mtimeMs: number
  /** Reads the bytes from `start` to `end`, both included, and then closes the file. */
  read(start: number, end: number): Readable
  close(): Promise<void>
}

async function openPlain(path: string): Promise<Content> {
  const file = await open(path)
  const { size, mtimeMs } = await file.stat()
  return {
    size,
    mtimeMs,
    read: (start, end) => file.createReadStream({ start, end, highWaterMark: 256 * 1024 }),
    close: () => file.close(),
  }
}

async function openProtected(path: string, read: AssetSource['readProtectedBytes']): Promise<Content | null> {
  const { mtimeMs } = await stat(path)
  const { bytes } = await read(path)
  if (!bytes) return null
  return {
    size: bytes.length,
    mtimeMs,
    read: (start, end) => Readable.from([bytes.subarray(start, end + 1)]),
    close: async () => {},
  }
}

async function serveContent(content: Content, type: string, { headers }: AssetRequest): Promise<AssetResponse> {
  const { size, mtimeMs } = content
  const answer = (response: AssetResponse) => content.close().then(() => response)
  const version = `"${size.toString(36)}-${Math.round(mtimeMs * 1000).toString(36)}"`
  const common = {
    ...rangeResponseHeaders(type),
    ETag: version,
    // A file that is encrypted later must not stay readable in the browser's cache.
    'Cache-Control': 'no-store',
    // Whatever a file turns out to be, no script runs in it. The PDF viewer doesn't work in a sandbox.
    'Content-Security-Policy': type === 'application/pdf' ? "script-src 'none'" : "script-src 'none'; sandbox",
  }

  // A player that goes on with a file that has changed since gets the new one whole.
  const resumesOther = headers['if-range'] !== undefined && headers['if-range'] !== version
  const asked = resumesOther ? undefined : headers.range
  const range = asked === undefined ? { start: 0, end: size - 1 } : parseByteRange(asked, size)
  if (typeof range === 'string') {
    return answer(plain(416, range, { ...rangeResponseHeaders(type), 'Content-Range': `bytes */${size}` }))
  }
  const { start, end } = range
  const partial = asked !== undefined && { 'Content-Range': `bytes ${start}-${end}/${size}` }
  const head = {
    status: partial ? 206 : 200,
    headers: { ...common, 'Content-Length': String(end - start + 1), ...partial },
  }
  if (size === 0) return answer({ ...head, body: '' })
  // Never more than was announced, even when the file grows meanwhile.
  return { ...head, body: content.read(start, end) }
}

const rangeResponseHeaders = (type: string) => ({ 'Content-Type': type, 'Accept-Ranges': 'bytes' })

/** A vault file in one piece, for documents that are drawn outside the page's server, such as PDF exports. */
export async function readAsset(handler: AssetHandler, url: string) {
  const { status, headers, body } = await handler({ url, headers: {} })
  return {
    status,
    contentType: headers['Content-Type'] ?? '',
    body: typeof body === 'string' ? Buffer.from(body) : await buffer(body),
  }
}
