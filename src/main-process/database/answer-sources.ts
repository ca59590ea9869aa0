import { moved, within } from './path-ranges.ts'
import type { Connection } from './types.ts'

/** The sources of a message as rows, if one of them may be the path; other messages cost no more than a look. */
const SOURCES = `json_each(iif(instr(sources_json, @quoted) AND json_valid(sources_json), sources_json, '[]')) AS source`
const SOURCE_PATH = "json_extract(source.value, '$.path')"
const IS_MEANT = `WHERE EXISTS (SELECT 1 FROM ${SOURCES} WHERE ${within(SOURCE_PATH)})`

const quote = (path: string) => JSON.stringify(path).slice(0, -1)

/** Sources of answers go on opening their notes. */
export function moveAnswerSources(connection: Connection, oldPath: string, newPath: string): void {
  connection
    .prepare(
      `UPDATE ask_brain_messages SET sources_json = (
        SELECT json_group_array(iif(${within(SOURCE_PATH)},
          json_set(source.value, '$.path', ${moved(SOURCE_PATH)}), json(source.value)))
        FROM ${SOURCES}
      ) ${IS_MEANT}`,
    )
    .run({ old: oldPath, new: newPath, quoted: quote(oldPath) })
}
