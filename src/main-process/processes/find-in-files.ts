import { readFileSync } from 'node:fs'
import { basename } from 'node:path'
import { parentPort, workerData } from 'node:worker_threads'
import { buildFindPattern, createFindRoom, findInText, hasRoom } from '#shared/search/index.ts'
import type { FindJob, FindNews } from '../vault/find/find-in-files.ts'
import { isPathInside } from '../vault/is-path-inside.ts'

/** A pattern may backtrack for ever; here it holds up nobody and can be ended. */
const { request, vault } = workerData as FindJob
const tell = (news: FindNews) => parentPort?.postMessage(news)
const pattern = buildFindPattern(request)
const room = createFindRoom()

for (const filePath of request.filePaths) {
  if (!hasRoom(room)) break
  if (!isPathInside(filePath, vault)) continue
  try {
    const matches = findInText(readFileSync(filePath, 'utf8'), pattern, room)
    if (matches.length) tell({ found: { filePath, fileName: basename(filePath), matchCount: matches.length, matches } })
  } catch (error) {
    tell({ unreadable: error instanceof Error ? error.message : String(error) })
  }
}
