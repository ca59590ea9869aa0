import type { NoteFilter, OtherSpellings } from '#shared/search/index.ts'
import type { SemanticSearchResult as HybridSearchResult } from '#shared/channels/assistant.ts'
import type { FindInFilesRequest, FindInFilesResult } from '#shared/channels/search.ts'
import { getPlatformPort } from '../platform/platform-ports.ts'
import { getRuntimeAdapters } from '../runtime/adapters.ts'
import { findAppBridge, requireAppBridge } from '../runtime/bridge.ts'
import type { RuntimeDatabase } from '../runtime/database.ts'
import { emptyFindResult } from './empty-find-result.ts'
import { PATHS_AT_ONCE, sendPaths } from './sent-paths.ts'

export type { HybridSearchResult }

/** Ends a search whose result nobody needs any more. */
export type AbortToken = AbortSignal

export interface SearchPort {
  db: RuntimeDatabase
  findInFiles(request: FindInFilesRequest, token?: AbortToken): Promise<FindInFilesResult>
  /** Sends the files of the next search while the user still types. */
  prepareFindInFiles?(filePaths: string[]): void
  /** Starts the search worker while the user still types. */
  prepareSearch?(): void
  /** Returns how else the notes spell the words of a search. */
  otherSpellings?(text: string): Promise<OtherSpellings>
  semanticSearch?(query: string, limit: number, filter?: NoteFilter): Promise<HybridSearchResult[]>
  /** Returns how many notes still have to be indexed. */
  getIndexQueueLength?(): Promise<number>
  /** Whether there are files to search. */
  isAvailable?(): boolean
}

/** Lets workers of the main process search the files, since a page would need minutes for a large vault. */
async function findInFiles(request: FindInFilesRequest, token?: AbortToken): Promise<FindInFilesResult> {
  const bridge = requireAppBridge()
  const isLong = request.filePaths.length > PATHS_AT_ONCE
  const asked = isLong ? { ...request, filePaths: [], pathList: await sendPaths(request.filePaths) } : request
  if (token?.aborted) return emptyFindResult(true)
  const cancel = () => void bridge.cancelFindInFiles()
  token?.addEventListener('abort', cancel, { once: true })
  try {
    return await bridge.findInFiles(asked)
  } finally {
    token?.removeEventListener('abort', cancel)
  }
}

function prepareFindInFiles(filePaths: string[]): void {
  // The search itself reports its errors.
  if (filePaths.length > PATHS_AT_ONCE) sendPaths(filePaths).catch(() => {})
}

const bridgePort: SearchPort = {
  get db() {
    return getRuntimeAdapters().db
  },
  findInFiles,
  prepareFindInFiles,
  // The search itself reports its errors.
  prepareSearch: () =>
    void findAppBridge()
      ?.prepareSearch?.()
      .catch(() => {}),
  otherSpellings: async (text) => (await findAppBridge()?.otherSpellings?.(text)) ?? {},
  semanticSearch: async (query, limit, filter) => (await findAppBridge()?.semanticSearch?.(query, limit, filter)) ?? [],
  getIndexQueueLength: async () => (await findAppBridge()?.getIndexQueueLength?.()) ?? 0,
  isAvailable: () => findAppBridge() !== undefined,
}

export const getSearchPort = (): SearchPort => getPlatformPort<SearchPort>('search') ?? bridgePort
