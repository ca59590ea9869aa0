import { readFileSync } from 'node:fs'
import { basename } from 'node:path'
import { parentPort } from 'node:worker_threads'
import { isBelow } from '#shared/paths/index.ts'
import { errorText } from '#shared/result.ts'
import { buildByteFilter, buildFindPattern, createFindRoom, findInText, hasRoom } from '#shared/search/index.ts'
import type { FindJob, FindNews } from '../vault/find/find-in-files.ts'
import { isPathInside } from '../vault/is-path-inside.ts'
import { isUtf16, readableText } from '../vault/note-texts/decode-note.ts'

const tell = (news: FindNews) => parentPort?.postMessage(news)

/** A pattern may backtrack for ever; here it blocks nothing and can be ended. */
parentPort?.on('message', ({ request, vault }: FindJob) => {
  const pattern = buildFindPattern(request)
  const byteFilter = buildByteFilter(request)
  const room = createFindRoom()
  // Resolving each of 100,000 paths would take a good part of the time of reading the files.
  const isPlainlyInside = (path: string) => vault !== null && isBelow(path, vault) && !path.includes('/..')

  for (const filePath of request.filePaths) {
    if (!hasRoom(room)) break
    if (!isPlainlyInside(filePath) && !isPathInside(filePath, vault)) continue
    try {
      const bytes = readFileSync(filePath)
      if (byteFilter && !isUtf16(bytes) && !byteFilter.test(bytes.toString('latin1'))) continue
      const matches = findInText(readableText(bytes), pattern, room)
      if (matches.length === 0) continue
      tell({ found: { filePath, fileName: basename(filePath), matchCount: matches.length, matches } })
    } catch (error) {
      tell({ unreadable: errorText(error) })
    }
  }
  tell({ done: true })
})
