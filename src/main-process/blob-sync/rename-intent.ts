import { isSyncPath, movedWithRoot } from './moved-path.ts'

/** A rename, noted before it happens, so that the next sync run moves the cloud's file instead of sending a new one. */
export interface RenameIntent {
  id: string
  createdAt: number
  source: 'app' | 'external'
  status: 'prepared' | 'applied'
  kind: 'file' | 'folder'
  oldRoot: string
  newRoot: string
  pairs: { oldPath: string; newPath: string; blobId: string; localHash: string }[]
}

export class SyncRenameIntentCorruptionError extends Error {
  override readonly name = 'SyncRenameIntentCorruptionError'

  constructor() {
    super('Saved rename recovery data is invalid. Sync was stopped without changing it.')
  }
}

const isText = (value: unknown): value is string => typeof value === 'string' && value !== ''

const isPair = (pair: Partial<RenameIntent['pairs'][number]> | null) =>
  isSyncPath(pair?.oldPath) &&
  isSyncPath(pair.newPath) &&
  pair.oldPath !== pair.newPath &&
  isText(pair.blobId) &&
  isText(pair.localHash)

/** The folder that all paths lie in; empty when it is the vault. */
function commonFolder(paths: readonly string[]): string {
  const [first = [], ...others] = paths.map((path) => path.split('/').slice(0, -1))
  const end = first.findIndex((name, index) => others.some((other) => other[index] !== name))
  return first.slice(0, end === -1 ? undefined : end).join('/')
}

/** Notes of earlier versions tell neither the kind nor what was renamed. */
function complete(intent: RenameIntent): RenameIntent {
  const { pairs, kind = pairs.length > 1 ? 'folder' : 'file' } = intent
  const rootOf = (side: 'oldPath' | 'newPath') =>
    kind === 'folder' ? commonFolder(pairs.map((pair) => pair[side])) : pairs[0]![side]
  return { ...intent, kind, oldRoot: intent.oldRoot ?? rootOf('oldPath'), newRoot: intent.newRoot ?? rootOf('newPath') }
}

function readIntent(value: unknown): RenameIntent {
  const { id, createdAt, source, status, pairs } = (value ?? {}) as Partial<RenameIntent>
  const isIntent =
    isText(id) &&
    Number.isFinite(createdAt) &&
    (source === 'app' || source === 'external') &&
    (status === 'prepared' || status === 'applied') &&
    Array.isArray(pairs) &&
    pairs.length > 0 &&
    pairs.every(isPair)
  if (!isIntent) throw new SyncRenameIntentCorruptionError()
  const intent = complete(value as RenameIntent)
  const { kind, oldRoot, newRoot } = intent
  const isConsistent =
    (kind === 'file' || kind === 'folder') &&
    isSyncPath(oldRoot) &&
    isSyncPath(newRoot) &&
    oldRoot !== newRoot &&
    intent.pairs.every((pair) => movedWithRoot(pair, oldRoot, newRoot))
  if (!isConsistent) throw new SyncRenameIntentCorruptionError()
  return intent
}

/** Damaged notes are never replaced: they may be all that is left of an interrupted rename. */
export function parseRenameIntents(stored: string | null): RenameIntent[] {
  if (!stored) return []
  let intents: unknown
  try {
    intents = JSON.parse(stored)
  } catch {
    intents = null
  }
  if (!Array.isArray(intents)) throw new SyncRenameIntentCorruptionError()
  return intents.map(readIntent)
}
