import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { basename, dirname, join, relative } from 'node:path'
import type { Driver } from '../driver.ts'
import { seededRandom } from './faults.ts'

/** Long enough that a file which was cut shows it. */
const FILLER = '~'.repeat(300)
const LINE = /^(w\d+) ~{300} end$/
const isNote = (path: string) => path.endsWith('.md')

/** The notes of a device by their path, hidden folders left out. */
export function notesOf({ vault }: Driver): Map<string, string> {
  const notes = new Map<string, string>()
  const read = (folder: string) => {
    for (const entry of readdirSync(folder, { withFileTypes: true })) {
      if (entry.name.startsWith('.')) continue
      const path = join(folder, entry.name)
      // What is moved away meanwhile is found at its new place, or the next time.
      try {
        if (entry.isDirectory()) read(path)
        else if (isNote(path)) notes.set(relative(vault, path), readFileSync(path, 'utf8'))
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
      }
    }
  }
  read(vault)
  return notes
}

const wordsIn = (text: string) => text.split('\n').flatMap((line) => LINE.exec(line)?.[1] ?? [])
const isWhole = (text: string) =>
  text.endsWith('\n') && text.split('\n').every((line) => line === '' || line.startsWith('# ') || LINE.test(line))

/**
 * Changes the notes of several devices at random, from outside and through the program, while devices lose their
 * network or their power. The same seed gives the same steps, as far as the devices hold the same notes.
 */
export function randomRun(devices: Driver[], seed: number) {
  const random = seededRandom(seed)
  const below = (count: number) => Math.floor(random() * count)
  const one = <Item>(items: readonly Item[]): Item | undefined => items[below(items.length)]
  /** Every word that was written, and whether a device has deleted a file that held it. */
  const words = new Map<string, { isDeleted: boolean }>()
  const isRunning = new Map(devices.map((device) => [device, true]))
  const log: string[] = []
  const cut: string[] = []
  let count = 0

  const newLine = () => {
    const word = `w${++count}`
    words.set(word, { isDeleted: false })
    return `${word} ${FILLER} end`
  }
  /** In one step, as careful programs do, and as if it were done an hour ago: it needs no rest before it is sent. */
  function put(device: Driver, path: string, text: string) {
    const aside = join(device.folder, 'aside')
    writeFileSync(aside, text)
    const earlier = Date.now() / 1000 - 3600 + count
    utimesSync(aside, earlier, earlier)
    mkdirSync(dirname(join(device.vault, path)), { recursive: true })
    renameSync(aside, join(device.vault, path))
  }
  const foldersOf = (paths: string[]) => [...new Set(paths.map(dirname))].filter((folder) => folder !== '.')

  const steps = {
    create(device: Driver) {
      const folder = one(['', 'Garden/', 'Garden/Beds/', 'Work/'])!
      const path = `${folder}Note ${count + 1}.md`
      put(device, path, `# Note\n\n${newLine()}\n`)
      return path
    },
    edit(device: Driver) {
      const [path, text] = one([...notesOf(device)]) ?? []
      if (!path || text === undefined) return
      const lines = text.split('\n')
      lines.splice(2 + below(Math.max(1, lines.length - 2)), 0, newLine(), '')
      put(device, path, `${lines.join('\n').trimEnd()}\n`)
      return `${path} + w${count}`
    },
    rename(device: Driver) {
      const path = one([...notesOf(device).keys()])
      if (!path) return
      const next = join(dirname(path), `Renamed ${++count}.md`)
      renameSync(join(device.vault, path), join(device.vault, next))
      return `${path} → ${next}`
    },
    async renameInProgram(device: Driver) {
      const path = one([...notesOf(device).keys()])
      if (!path || !isRunning.get(device)) return
      const name = `Titled ${++count}.md`
      const answer = await device.page.evaluate(([from, to]) => window.appBridge!.renameFile(from, to), [
        join(device.vault, path),
        name,
      ] as const)
      return `${path} → ${name}: ${answer.success}`
    },
    moveFolder(device: Driver) {
      const folder = one(foldersOf([...notesOf(device).keys()]))
      if (!folder) return
      const next = `Moved ${++count}`
      renameSync(join(device.vault, folder), join(device.vault, next))
      return `${folder} → ${next}`
    },
    delete(device: Driver) {
      const [path, text] = one([...notesOf(device)]) ?? []
      if (!path || text === undefined) return
      rmSync(join(device.vault, path))
      for (const word of wordsIn(text)) words.get(word)!.isDeleted = true
      return `${path} with ${wordsIn(text).join()}`
    },
    async offline(device: Driver) {
      if (!isRunning.get(device)) return
      await device.page.context().setOffline(true)
      return ''
    },
    async online(device: Driver) {
      if (!isRunning.get(device)) return
      await device.page.context().setOffline(false)
      return ''
    },
    async power(device: Driver) {
      const running = isRunning.get(device)!
      isRunning.set(device, !running)
      await (running ? device.kill() : device.launch())
      return running ? 'off' : 'on'
    },
  }
  type Step = keyof typeof steps
  const chances: Record<Step, number> = {
    edit: 40,
    create: 14,
    rename: 8,
    renameInProgram: 8,
    moveFolder: 4,
    delete: 8,
    offline: 6,
    online: 8,
    power: 4,
  }
  const bag = (Object.keys(chances) as Step[]).flatMap((step) => Array.from({ length: chances[step] }, () => step))

  return {
    log,
    /** Files that were seen with a part of their text. */
    cut,
    async step() {
      const device = one(devices)!
      const step = one(bag)!
      const what = await steps[step](device)
      if (what !== undefined) log.push(`${log.length} ${'ABC'[devices.indexOf(device)]} ${step} ${what}`)
      return Math.floor(random() * 400)
    },
    look() {
      for (const device of devices)
        for (const [path, text] of notesOf(device))
          if (!isWhole(text)) cut.push(`${basename(device.folder)}/${path}: ${JSON.stringify(text.slice(-80))}`)
    },
    /** All devices run and have their network again. */
    async recover() {
      for (const device of devices) {
        if (!isRunning.get(device)) await steps.power(device)
        await steps.online(device)
      }
    },
    /** Words that no file holds any more, though no device has deleted them. */
    lostWords() {
      const found = new Set([...notesOf(devices[0]!).values()].flatMap(wordsIn))
      return [...words].flatMap(([word, { isDeleted }]) => (isDeleted || found.has(word) ? [] : word))
    },
  }
}
