import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import Database from 'better-sqlite3'
import { expect, test } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { giveMemoryBack } from './give-memory-back.ts'

const heldMegabytes = () => Number(/^RssAnon:\s*(\d+)/m.exec(readFileSync('/proc/self/status', 'utf8'))![1]) / 1024

test('what SQLite has read and the heap has left behind goes back to the system', async () => {
  const connection = new Database(join(tempFolder(), 'index.db'))
  connection.pragma('cache_size = -64000')
  connection.exec(`CREATE TABLE texts (text);
    WITH RECURSIVE numbers (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < 50000)
    INSERT INTO texts SELECT hex(randomblob(500)) FROM numbers`)
  const before = heldMegabytes()
  await giveMemoryBack(connection)
  expect(before - heldMegabytes()).toBeGreaterThan(40)
  connection.close()
})
