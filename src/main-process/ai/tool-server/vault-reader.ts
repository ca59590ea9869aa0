import { readFile, realpath } from 'node:fs/promises'
import { dirname, isAbsolute, relative, resolve } from 'node:path'
import { forwardSlashPath, withoutClosingSlashes } from '#shared/paths/index.ts'
import { isPathInside } from '../../vault/is-path-inside.ts'
import { readableText } from '../../vault/note-texts/decode-note.ts'
import { createExcludedCheck } from '../../vault/ignored-paths.ts'
import type { Context } from '../context.ts'
import { createProtectedCheck } from '../protected-notes.ts'

const LONGEST_TEXT = 200_000
/** Hits that may turn out to be hidden. */
const MOST_HITS = 200

const HIDDEN = 'Protected and internal notes are not available through MCP.'

interface NoteEntry {
  path: string
  title: string
  created: number | null
  modified: number | null
}

interface ListOptions {
  limit: number
  folder?: string
  /** Milliseconds. */
  modifiedAfter?: number
}

type Given = Pick<Context, 'getSetting' | 'getVaultPath' | 'index' | 'indexing'>

/** Remembers folders, so make one for each request. */
function createVisibleCheck(vault: string, excludedFolders: string): (path: string) => boolean {
  const { isInProtectedFolder } = createProtectedCheck(vault)
  const isExcluded = createExcludedCheck(vault, excludedFolders)
  return (path) => {
    const inside = relative(vault, path).toLowerCase()
    return (
      isPathInside(path, vault) &&
      !inside.startsWith('.yorv/') &&
      /\.(md|markdown)$/.test(inside) &&
      !isExcluded(path) &&
      !isInProtectedFolder(path)
    )
  }
}

/** An empty folder, and one that leads upwards, mean the whole vault. */
function normalizeFolder(folder = ''): string {
  const inside = withoutClosingSlashes(forwardSlashPath(folder)).replace(/^\/+/, '')
  return inside === '.' || inside.split('/').includes('..') ? '' : inside
}

export type McpVaultReader = ReturnType<typeof createMcpVaultReader>

/** What AI programs may see of the open vault. Every path is relative to it. */
export function createMcpVaultReader({ getSetting, getVaultPath, index, indexing }: Given) {
  const visibleCheck = (vault: string) => createVisibleCheck(vault, getSetting('files.excludedFolders'))
  const openVault = () => {
    const path = getVaultPath()
    return path === null ? null : resolve(path)
  }

  return {
    /** Newest first. */
    async listNotes({ limit, folder, modifiedAfter = 0 }: ListOptions): Promise<{ notes: NoteEntry[]; total: number }> {
      const vault = openVault()
      if (!vault) return { notes: [], total: 0 }
      const within = resolve(vault, normalizeFolder(folder))
      // "0" follows "/" in the order of texts.
      const where = `WHERE (path = ? OR (path > ? AND path < ?)) AND (path LIKE '%.md' OR path LIKE '%.markdown')
        AND (? = 0 OR modified >= ?)`
      const params = [within, `${within}/`, `${within}0`, modifiedAfter, modifiedAfter]
      // Whether a note is visible depends on its folder: a large vault is not gone through here, note by note.
      const folders = (await indexing.longRead(
        `SELECT rtrim(path, replace(path, '/', '')) AS folder, count(*) AS notes FROM notes ${where} GROUP BY folder`,
        params,
      )) as { folder: string; notes: number }[]
      const isVisible = visibleCheck(vault)
      let total = 0
      let hidden = 0
      for (const { folder: path, notes } of folders) {
        if (isVisible(`${path}any.md`)) total += notes
        else hidden += notes
      }
      const rows = (await indexing.longRead(
        `SELECT path, title, created, modified FROM notes ${where} ORDER BY modified DESC LIMIT ?`,
        [...params, limit + hidden],
      )) as unknown as NoteEntry[]
      const notes = rows.filter(({ path }) => isVisible(path)).slice(0, limit)
      return { notes: notes.map((note) => ({ ...note, path: relative(vault, note.path) })), total }
    },

    /** Best first. */
    async searchNotes({ query, limit }: { query: string; limit: number }) {
      const vault = openVault()
      if (!vault) return { results: [] }
      const isVisible = visibleCheck(vault)
      const hits = await indexing.reader.searchContent(query, Math.min(limit * 4, MOST_HITS))
      return {
        results: hits
          .filter(({ path }) => isVisible(path))
          .slice(0, limit)
          .map(({ path, title, snippet, modified }) => ({ path: relative(vault, path), title, snippet, modified })),
      }
    },

    /** Throws with a message for the program that asks. */
    async readNote({ path }: { path: string }) {
      const vault = openVault()
      if (!vault) throw new Error('No Yorv vault is open.')
      if (isAbsolute(path)) throw new Error('Use a vault-relative note path.')
      const note = resolve(vault, path)
      if (note === vault || !isPathInside(note, vault)) throw new Error('Note path is outside the vault.')
      // What doesn't exist leads nowhere; its folder may.
      const [realVault, realNote] = await Promise.all([
        realpath(vault),
        realpath(note).catch(() => realpath(dirname(note)).catch(() => null)),
      ])
      if (realNote && !isPathInside(realNote, realVault)) throw new Error('Note path resolves outside the vault.')
      const { isProtected } = createProtectedCheck(vault)
      if (isProtected(note)) throw new Error(HIDDEN)
      if (!index.getNote(note)) throw new Error('Note was not found in the Yorv index.')
      if (!visibleCheck(vault)(note)) throw new Error(HIDDEN)
      const text = readableText(await readFile(note))
      return {
        path: relative(vault, note),
        content: text.slice(0, LONGEST_TEXT),
        truncated: text.length > LONGEST_TEXT,
      }
    },
  }
}
