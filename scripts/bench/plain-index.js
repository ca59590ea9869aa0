import { readFileSync, statSync } from 'node:fs'
import { basename } from 'node:path'

/** Everything into tables of the program's form by plain patterns. */
export function plainIndex(database, paths) {
  const note = database.prepare(
    'INSERT INTO notes (path, title, created, modified, indexed_modified, bucket) VALUES (?, ?, ?, ?, ?, ?)',
  )
  const text = database.prepare('INSERT INTO notes_fts (path, title, content) VALUES (?, ?, ?)')
  const link = database.prepare(
    'INSERT OR REPLACE INTO backlinks (source_path, target_name, context, line_number) VALUES (?, ?, ?, ?)',
  )
  const tag = database.prepare('INSERT OR IGNORE INTO tags (name) VALUES (?)')
  const noteTag = database.prepare('INSERT OR IGNORE INTO note_tags SELECT ?, id FROM tags WHERE name = ?')
  const task =
    database.prepare(`INSERT INTO action_items (id, note_path, content_hash, line_number, text, clean_text, created_at, updated_at)
    VALUES (?, ?, ?, ?, ?, ?, '', '')`)
  const insert = database.transaction((some) => {
    for (const path of some) {
      const content = readFileSync(path, 'utf8')
      const { mtimeMs } = statSync(path)
      const title = basename(path, '.md')
      note.run(path, title, mtimeMs, mtimeMs, mtimeMs, 'active')
      text.run(path, title, content)
      for (const [index, line] of content.split('\n').entries()) {
        for (const [, name] of line.matchAll(/\[\[([^\]|]+)/g)) link.run(path, name, line.slice(-100), index + 1)
        for (const [, name] of line.matchAll(/(?:^|\s)#([a-z][\w/-]*)/g)) {
          tag.run(name)
          noteTag.run(path, name)
        }
        const item = /^\s*- \[.\] (.*)/.exec(line)
        if (item) task.run(`${path}:${index}`, path, item[1], index + 1, item[1], item[1])
      }
    }
  })
  for (let from = 0; from < paths.length; from += 1000) insert(paths.slice(from, from + 1000))
}
