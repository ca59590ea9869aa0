import {
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  unlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { setTimeout } from 'node:timers/promises'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { SYNC_TREE_LIMITS } from '#shared/sync/tree/index.ts'
import { devicePlatform, newDeviceData, newSession, renameInProgram } from '#tests/sync-engine/engine-device.ts'
import { changeLetterCase, spelledName } from '#tests/sync-service/letter-case.ts'
import { startSyncService, type SyncService } from '#tests/sync-service/service.ts'
import { tempFolder } from '#tests/temp-folder.ts'
import type { EngineSession } from '../control/foundation-sync-types.ts'
import type { SetupTarget } from '../setup/index.ts'
import type { BindingLease } from './binding-lease.ts'
import { openFoundationRuntime, type FoundationRuntime } from './foundation-runtime.ts'

let service: SyncService
beforeAll(async () => {
  service = await startSyncService(tempFolder())
})
afterAll(() => service.stop())

const SEEDS = (process.env.SYNC_SEEDS ?? '1,4').split(',').map(Number)
const STEPS = Number(process.env.SYNC_STEPS ?? 60)

function randomOf(seed: number) {
  let state = seed
  const next = () => {
    state = (state * 1_103_515_245 + 12_345) % 2 ** 31
    return state / 2 ** 31
  }
  return {
    chance: (odds: number) => next() < odds,
    pick: <T>(list: readonly T[]) => list[Math.floor(next() * list.length)]!,
  }
}

const isLink = (path: string) => lstatSync(path).isSymbolicLink()

class Device {
  readonly name: string
  readonly folder = tempFolder()
  readonly #data = newDeviceData()
  readonly #session: EngineSession
  #kill = () => {}
  #runtime!: FoundationRuntime
  #lease: BindingLease | null = null
  running: Promise<unknown> = Promise.resolve()
  isOffline = false
  /** The numbers of the files and links that a scan has seen since the program started. */
  #seen = new Set<number>()
  /** The words that were here at the end of a pass. */
  readonly held = new Set<string>()

  constructor(name: string, session: EngineSession) {
    this.name = name
    this.#session = session
  }

  async start(): Promise<void> {
    const { platform, kill } = devicePlatform(service, this.#data)
    this.#kill = kill
    const send = platform.fetch
    platform.fetch = (...request) => (this.isOffline ? Promise.reject(new TypeError('offline')) : send(...request))
    this.#runtime = await openFoundationRuntime(platform)
    await this.#runtime.adoptAuthenticatedSession(this.#session, service.origin)
    const { binding } = await this.#runtime.findBinding(this.folder)
    if (binding) this.#lease = await this.#runtime.openBinding(binding.binding.bindingId)
  }

  async connect(target: SetupTarget) {
    const handle = await this.#runtime.openConnectionPreview(this.folder, target)
    const { binding } = await handle.prepare((await handle.preview()).digest)
    await handle.close()
    if (target.kind === 'new') await this.#runtime.createPreparedRemote(binding.bindingId)
    await this.#runtime.activatePrepared(binding.bindingId)
    this.#lease = await this.#runtime.openBinding(binding.bindingId)
    return binding.scope
  }

  async killAndStart(): Promise<void> {
    this.#kill()
    await this.running.catch(() => {})
    this.#seen.clear()
    await this.start()
  }

  async sync() {
    const before = this.#numbers()
    const result = await this.#lease!.sync(true, () => {})
    if (result.observation && !result.observation.settling) {
      this.#seen = new Set([...this.#numbers()].filter((number) => before.has(number)))
    }
    for (const word of this.words()) this.held.add(word)
    return result
  }

  #numbers(): Set<number> {
    return new Set(this.#names().map((name) => lstatSync(join(this.folder, name)).ino))
  }

  #names(): string[] {
    return readdirSync(this.folder, { recursive: true, encoding: 'utf8' }).filter((name) => !name.startsWith('.yorv'))
  }

  /** Settles the conflicts, and returns how many. Keeps both texts, or the only one that is left. */
  async settle(): Promise<number> {
    const { journal, reconcile } = this.#lease!
    const cases = await reconcile.list(await journal.beginRun())
    let settled = 0
    for (const { id } of cases) {
      const run = await journal.beginRun()
      const view = await reconcile.preview(run, id)
      if (!view) continue
      const local = view.versions.find((version) => version.id === view.localVersionId)
      const remote = view.versions.find(({ labels }) => labels.includes(`Remote version ${view.remoteRevision}`))
      const both = local && remote && !local.deleted && !remote.deleted && local !== remote
      const kept = [local, remote, ...view.versions].find((version) => version && !version.deleted) ?? view.versions[0]!
      const choice = both
        ? ({ kind: 'keep_both', primaryVersionId: local.id, copyVersionId: remote.id } as const)
        : ({ kind: 'version', versionId: kept.id } as const)
      const result = await reconcile.resolve(run, { id: crypto.randomUUID(), caseId: id, token: view.token, choice })
      expect(['resolved', 'review_required']).toContain(result.outcome)
      if (result.outcome === 'resolved') settled += 1
    }
    return settled
  }

  files(): string[] {
    return this.#names()
      .filter((name) => statSync(join(this.folder, name)).isFile())
      .toSorted()
  }

  read(name: string): string {
    return readFileSync(join(this.folder, name), 'utf8').replace(/\0+$/, '')
  }

  words(): string[] {
    return this.files().flatMap((name) => this.read(name).split('\n'))
  }

  /** Returns the files without the letter case of their names, which is not synced. */
  content(): Record<string, string> {
    return Object.fromEntries(this.files().map((name) => [name.toLowerCase(), this.read(name)]))
  }

  /** Writes a file as editors do, so that it never holds part of a text. */
  write(name: string, text: string): void {
    const path = join(this.folder, spelledName(this.folder, name))
    mkdirSync(dirname(path), { recursive: true })
    const temporary = join(this.#data.folder, 'saving')
    writeFileSync(temporary, text)
    utimesSync(temporary, new Date(0), new Date(0))
    renameSync(temporary, path)
  }

  /**
   * Moves a file or folder. `isOwn` says whether the program itself does it, or another one. If another one does it,
   * sync can only follow what it cannot read there when it has seen it before, and not behind a link.
   */
  async move(from: string, target: string, isOwn: boolean): Promise<void> {
    const to = join(spelledName(this.folder, dirname(target)), basename(target))
    if (existsSync(join(this.folder, to))) return
    mkdirSync(dirname(join(this.folder, to)), { recursive: true })
    const numbers = this.#names()
      .filter((name) => name === from || name.startsWith(`${from}/`))
      .map((name) => lstatSync(join(this.folder, name)).ino)
    const isSeen = numbers.every((number) => this.#seen.has(number))
    const isBehindLink = [from, to].some((name) => this.#linkAbove(name))
    if (isOwn || !isSeen || isBehindLink) await renameInProgram(this.#data, this.folder, from, to)
    else renameSync(join(this.folder, from), join(this.folder, to))
  }

  #linkAbove(name: string): boolean {
    const above = dirname(name)
    return above !== '.' && (isLink(join(this.folder, above)) || this.#linkAbove(above))
  }

  remove(name: string): void {
    rmSync(join(this.folder, name))
  }

  /** Makes a file too large for sync, or as small again as its text. */
  resize(name: string, isLarge: boolean): void {
    const path = join(this.folder, name)
    truncateSync(path, isLarge ? SYNC_TREE_LIMITS.maxFileBytes + 1 : Buffer.byteLength(this.read(name)))
    utimesSync(path, new Date(0), new Date(0))
  }

  /** Puts a link in the place of a folder, or the folder in the place of the link. */
  switchLink(name: string): void {
    const path = join(this.folder, name)
    if (isLink(path)) {
      const place = realpathSync(path)
      unlinkSync(path)
      renameSync(place, path)
    } else {
      const place = join(tempFolder(), 'linked')
      renameSync(path, place)
      symlinkSync(place, path)
    }
  }

  /** Lets sync read all files again. */
  async cure(): Promise<void> {
    for (const name of readdirSync(this.folder)) if (isLink(join(this.folder, name))) this.switchLink(name)
    const names = new Set<string>()
    for (const name of this.files()) {
      this.resize(name, false)
      const key = name.toLowerCase()
      if (names.has(key)) await this.move(name, `${dirname(name)}/Twin ${crypto.randomUUID()}.md`, true)
      names.add(key)
    }
  }
}

test.each(SEEDS)('after %i all devices hold the same, and no word is lost', { timeout: 600_000 }, async (seed) => {
  const { chance, pick } = randomOf(seed)
  const session = await newSession(service)
  const devices = ['A', 'B', 'C'].slice(0, chance(0.5) ? 2 : 3).map((name) => new Device(name, session))
  for (const device of devices) await device.start()
  const [first, ...others] = devices as [Device, ...Device[]]
  first.write('Start.md', 'start\n')
  const scope = await first.connect({
    kind: 'new',
    request: { operationId: crypto.randomUUID(), name: `Notes ${seed}` },
  })
  await first.sync()
  for (const other of others) await other.connect({ kind: 'existing', scope })
  const words = new Set(['start'])
  const log: string[] = []
  service.play({ fault: { kind: 'cut-answer' }, chance: 0.03, seed })
  service.play({ fault: { kind: 'cut-request' }, chance: 0.01, seed: seed + 1 })
  service.play({
    fault: { kind: 'refuse', status: 429, code: 'too_many', retryAfter: 1 },
    chance: 0.01,
    seed: seed + 2,
  })

  const folders = ['', 'Garden/', 'Garden/Beds/', 'House/']
  for (let step = 0; step < STEPS; step++) {
    const device = pick(devices)
    const files = device.files()
    const name = files.length > 0 ? pick(files) : null
    const kind = pick([
      'create',
      'import',
      'append',
      'append',
      'append',
      'rename',
      'folder',
      'case',
      'twin',
      'grow',
      'shrink',
      'link',
      'delete',
      'offline',
      'kill',
      'settle',
      'sync',
      'sync',
      'sync',
      'sync',
    ])
    const word = `word${seed}x${step}`
    log.push(
      `${step} ${device.name} ${kind} ${name} ${kind === 'delete' && name ? device.read(name).replaceAll('\n', ' ') : ''}`,
    )
    if (kind === 'create') {
      const path = spelledName(device.folder, `${pick(folders)}Note ${step % 7}.md`)
      const old = existsSync(join(device.folder, path)) ? device.read(path) : ''
      device.write(path, `${old}${word}\n`)
      words.add(word)
    } else if (kind === 'import') {
      // With so many files, several transfers are always running.
      for (let part = 0; part < 12; part++) {
        const path = spelledName(
          device.folder,
          `${pick(folders)}Import ${pick([step, step, step % 3])}/Part ${part}.md`,
        )
        if (existsSync(join(device.folder, path))) continue
        device.write(path, `${word}x${part}\n`)
        words.add(`${word}x${part}`)
      }
    } else if (kind === 'append' && name) {
      device.write(name, `${device.read(name)}${word}\n`)
      words.add(word)
    } else if (kind === 'rename' && name) await device.move(name, `${pick(folders)}Moved ${step % 5}.md`, chance(0.5))
    else if (kind === 'folder' && existsSync(join(device.folder, spelledName(device.folder, 'Garden')))) {
      await device.move(spelledName(device.folder, 'Garden'), `Garden ${step}`, chance(0.5))
    } else if (kind === 'case' && name) log.push(`  to ${changeLetterCase(device.folder, name, step)}`)
    else if (kind === 'twin' && name) {
      const twin = basename(pick(files)).toUpperCase()
      log.push(`  to ${twin}`)
      await device.move(name, join(dirname(name), twin), chance(0.5))
    } else if ((kind === 'grow' || kind === 'shrink') && name) device.resize(name, kind === 'grow')
    else if (kind === 'link' && existsSync(join(device.folder, 'Garden'))) device.switchLink('Garden')
    else if (kind === 'delete' && name) {
      for (const gone of device.read(name).split('\n')) words.delete(gone)
      device.remove(name)
    } else if (kind === 'offline') device.isOffline = !device.isOffline
    else if (kind === 'kill') await device.killAndStart()
    else if (kind === 'settle') {
      await device.running
      await device
        .settle()
        .catch((error: Error) => log.push(`${step} ${device.name} settled nothing: ${error.message}`))
    } else if (kind === 'sync') {
      await device.running
      device.running = device
        .sync()
        .catch((error: Error) => log.push(`${step} ${device.name} failed: ${error.message}`))
      // Some of the next steps happen while the pass still runs.
      if (chance(0.6)) await device.running
    }
  }

  service.stopFaults()
  const history: string[] = []
  for (const device of devices) {
    device.isOffline = false
    await device.running
  }
  /** Syncs until nothing happens any more. Returns whether one of the wanted states was reached. */
  async function becomeQuiet(wanted: string[]): Promise<boolean> {
    const last = new Map<Device, string>()
    const end = Date.now() + 180_000
    for (let round = 0; Date.now() < end; round++) {
      let isQuiet = true
      for (const device of devices) {
        const result = await device.sync().catch((error: Error) => error)
        const settled = await device.settle().catch((error: Error) => error.message)
        const state = result instanceof Error ? result.message : result.state
        // Files that were written just now have to settle first.
        if (!(result instanceof Error) && result.observation?.settling) await setTimeout(500)
        history.push(`${round} ${device.name} ${state} ${settled}`)
        // What the service refuses is sent again and again.
        const known = result instanceof Error ? state : JSON.stringify(result.journal)
        if (!wanted.includes(state) || known !== last.get(device)) isQuiet = false
        last.set(device, known)
        if (typeof settled === 'number' ? settled > 0 : wanted.length === 1) isQuiet = false
      }
      if (isQuiet) return true
    }
    return false
  }
  const report = () => [...log, ...history.slice(-12)].join('\n')
  expect(await becomeQuiet(['caught_up', 'attention']), report()).toBe(true)
  for (const device of devices) {
    const present = new Set(device.words())
    const lost = [...device.held].filter((word) => words.has(word) && !present.has(word))
    expect(lost, `${device.name}\n${report()}`).toEqual([])
  }
  for (const device of devices) await device.cure()
  expect(await becomeQuiet(['caught_up']), report()).toBe(true)
  for (const other of others) expect(other.content(), report()).toEqual(first.content())
  const texts = Object.values(first.content()).join('\n').split('\n')
  expect(
    [...words].filter((word) => !texts.includes(word)),
    report(),
  ).toEqual([])
})
