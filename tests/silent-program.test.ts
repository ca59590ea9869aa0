import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import Database from 'better-sqlite3'
import { expect, onTestFinished, test, vi } from 'vitest'
import { writeTinyModel } from '#main/indexing/embeddings/fixtures/tiny-model.ts'
import { SENTENCE_MODEL } from '#main/indexing/embeddings/model-files.ts'
import { tempFolder } from './temp-folder.ts'

/** With a second device, the browser takes the computer for online. */
const NETWORK = `
  set -e
  ip link set lo up
  ip link add wire type veth peer name end
  ip address add 192.0.2.1/24 dev wire
  ip link set wire up
  ip link set end up
  ip route add default via 192.0.2.2
`
const START = `${NETWORK}
  echo 'nameserver 127.0.0.1' > "$FOLDER/resolv.conf"
  echo 'hosts: files dns' > "$FOLDER/nsswitch.conf"
  mount --bind "$FOLDER/resolv.conf" /etc/resolv.conf
  mount --bind "$FOLDER/nsswitch.conf" /etc/nsswitch.conf
  mount --bind "$FOLDER/part.js" "$PART"
  "$NODE" tests/name-server.js > "$FOLDER/asked" &
  # Shows that the name server is asked.
  until grep -q control "$FOLDER/asked"; do getent hosts control.invalid || sleep 0.1; done
  "$NODE" dist/main/main.js
`

/** Lets the built program take a tiny model for the one that it would download. */
function installModel(folder: string): string {
  const models = join(folder, 'config/Yorv/models')
  const tiny = writeTinyModel(models, { '[UNK]': [1], '[CLS]': [], '[SEP]': [] })
  const place = join(models, SENTENCE_MODEL.modelName)
  mkdirSync(join(place, '..'), { recursive: true })
  renameSync(join(models, tiny.modelName), place)
  const parts = join(import.meta.dirname, '../dist/main/parts')
  const part = readdirSync(parts).find((name) =>
    readFileSync(join(parts, name), 'utf8').includes(SENTENCE_MODEL.files[0]!.sha256),
  )!
  const code = SENTENCE_MODEL.files.reduce(
    (text, { sha256 }, at) => text.replace(sha256, tiny.files[at]!.sha256),
    readFileSync(join(parts, part), 'utf8'),
  )
  writeFileSync(join(folder, 'part.js'), code)
  return join(parts, part)
}

/** Some systems let no user create a network. */
const isPossible = spawnSync('unshare', ['-rnm', 'sh', '-c', NETWORK]).status === 0

test.skipIf(!isPossible)(
  'nobody is looked up on the network, not even by the library that runs the model',
  async () => {
    const folder = tempFolder()
    const [vault, data] = [join(folder, 'vault'), join(folder, 'data')]
    for (const path of [vault, data]) mkdirSync(path)
    writeFileSync(join(vault, 'Trip.md'), 'We sail to Kiel')
    const program = spawn('unshare', ['-rnmpf', '--mount-proc', '--kill-child', 'sh', '-c', START], {
      env: {
        ...process.env,
        FOLDER: folder,
        NODE: process.execPath,
        PART: installModel(folder),
        HOME: folder,
        XDG_CONFIG_HOME: join(folder, 'config'),
        YORV_TEST_VAULT_PATH: vault,
        YORV_TEST_USER_DATA_PATH: data,
      },
      stdio: 'ignore',
    })
    onTestFinished(async () => {
      program.kill('SIGKILL')
      await once(program, 'exit')
    })
    const countVectors = () => {
      const index = new Database(join(data, 'yorv.db'), { readonly: true })
      try {
        return index.prepare('SELECT count(*) FROM vec_chunks_rowids').pluck().get()
      } finally {
        index.close()
      }
    }
    await vi.waitFor(() => expect(countVectors()).toBe(1), { timeout: 60_000 })
    // Libraries send their reports only some seconds after they were first used.
    await delay(20_000)
    const asked = readFileSync(join(folder, 'asked'), 'utf8').trim().split('\n')
    expect([...new Set(asked)]).toEqual(['control.invalid'])
  },
)
