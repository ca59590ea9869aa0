import { existsSync, mkdirSync, renameSync, rmSync, statSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import {
  collectionAfterMove,
  forwardSlashPath,
  pathAfterMove,
  pathBaseName,
  pathBelow,
  withoutClosingSlashes,
} from '#shared/paths/index.ts'
import type { SettingKey, StoredSettings } from '#shared/settings'
import { createLocalFileSystem } from '../vault/files/index.ts'
import type { Context } from './context.ts'

export type NamedPathsContext = Pick<Context, 'getVaultPath' | 'getSetting' | 'settings' | 'index'>
type Move = (path: string) => string

/** Settings that name a folder or note by its path in the vault. */
const PATHS = [
  'dailyNotes.folder',
  'dailyNotes.templateFile',
  'files.templatesFolder',
  'voice.destinationFolder',
] as const satisfies readonly SettingKey[]
/** Settings that hold such paths within JSON. */
const PATH_LISTS = ['files.folderTemplates', 'files.startupTemplates'] as const satisfies readonly SettingKey[]
const EXCLUDED_FROM_TASKS = 'files.taskExcludedFolders'
const EXCLUDED_FROM_SYNC = 'sync.excludedFolders'

const COLLECTIONS = '.yorv/collections'
const BOARD_ORDER = '.yorv/kanban-order'

const files = createLocalFileSystem()

/** The same text unless a path in it has moved. */
function moveInList(text: string, move: Move): string {
  let isMoved = false
  const moveValue = (_key: string, value: unknown) => {
    const moved = typeof value === 'string' ? move(value) : value
    isMoved ||= moved !== value
    return moved
  }
  try {
    const list: unknown = JSON.parse(text, moveValue)
    return isMoved ? JSON.stringify(list) : text
  } catch {
    // Not a list that anything could read.
    return text
  }
}

/** These names count at any depth: other folders may still have the old one. */
function withNewName(names: string, from: string, to: string): string {
  const known = names.split(',').map((name) => name.trim().toLowerCase())
  const [old, next] = [pathBaseName(from), pathBaseName(to)]
  const isNew = known.includes(old.toLowerCase()) && !known.includes(next.toLowerCase()) && !next.includes(',')
  return isNew ? `${names}, ${next}` : names
}

/**
 * Changes whatever names a renamed file or folder by its path, besides the index: settings, collections and the order of
 * boards. Never rejects, since the file has its new name by now.
 */
export async function moveNamedPaths(context: NamedPathsContext, from: string, to: string): Promise<void> {
  const vault = forwardSlashPath(context.getVaultPath() ?? '')
  const old = pathBelow(from, vault)
  const next = pathBelow(to, vault)
  if (!vault || old === null || next === null) return
  const isFolder = statSync(to, { throwIfNoEntry: false })?.isDirectory() ?? false
  const collections = isFolder ? await findCollections(join(vault, COLLECTIONS)) : []
  for (const step of [
    async () => isFolder && renameInSyncExclusions(context.index, old, next),
    async () => moveBoardOrder(join(vault, BOARD_ORDER), isFolder ? [old, next] : [`${old}.json`, `${next}.json`]),
    ...collections.map((path) => () => moveCollection(path, old, next)),
    () => moveInSettings(context, old, next, isFolder),
  ])
    await step().catch((error) => console.error('[files] a new name could not be taken over everywhere:', error))
}

async function renameInSyncExclusions(index: NamedPathsContext['index'], old: string, next: string): Promise<void> {
  const excluded = index.getPreference(EXCLUDED_FROM_SYNC)
  const renamed = excluded && withNewName(excluded, old, next)
  if (renamed && renamed !== excluded) await index.storePreference(EXCLUDED_FROM_SYNC, renamed)
}

function moveBoardOrder(folder: string, [old, next]: [string, string]): void {
  const [from, to] = [join(folder, old), join(folder, next)]
  if (!existsSync(from)) return
  // What is there belonged to a note that has gone.
  if (from.toLowerCase() !== to.toLowerCase()) rmSync(to, { recursive: true, force: true })
  mkdirSync(dirname(to), { recursive: true })
  renameSync(from, to)
}

const findCollections = async (folder: string): Promise<string[]> =>
  (await readdir(folder).catch(() => [])).filter((name) => /\.json$/i.test(name)).map((name) => join(folder, name))

async function moveCollection(path: string, old: string, next: string): Promise<void> {
  const collection = readCollection(await files.readFile(path))
  const moved = collection && collectionAfterMove(collection, old, next)
  if (moved !== collection) await files.writeFile(path, `${JSON.stringify(moved, null, 2)}\n`)
}

function readCollection(text: string): { folder: string } | null {
  try {
    const collection = JSON.parse(text) as { folder?: unknown } | null
    return typeof collection?.folder === 'string' ? { ...collection, folder: collection.folder } : null
  } catch {
    return null
  }
}

async function moveInSettings(
  { settings, getSetting, getVaultPath }: NamedPathsContext,
  old: string,
  next: string,
  isFolder: boolean,
): Promise<void> {
  const vault = forwardSlashPath(getVaultPath()!)
  const move: Move = (path) => {
    if (pathBelow(path, vault) !== null) return pathAfterMove(path, join(vault, old), join(vault, next))
    const plain = withoutClosingSlashes(forwardSlashPath(path).replace(/^(?:\.?\/)+/, ''))
    const moved = pathAfterMove(plain, old, next)
    return moved === plain ? path : moved
  }
  const changes: StoredSettings = {}
  for (const key of PATHS) changes[key] = move(getSetting(key))
  for (const key of PATH_LISTS) changes[key] = moveInList(getSetting(key), move)
  if (isFolder) changes[EXCLUDED_FROM_TASKS] = withNewName(getSetting(EXCLUDED_FROM_TASKS), old, next)
  for (const key of Object.keys(changes)) if (changes[key] === getSetting(key as SettingKey)) delete changes[key]
  if (Object.keys(changes).length > 0) await settings.changeSettings(changes)
}
