import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { pathToFileURL } from 'node:url'
import { keysOf } from './frames.js'

const KEYS = 60

export async function timed(work) {
  const start = performance.now()
  await work()
  return performance.now() - start
}

/** A running program with its window, and what the bench of sync measures on it. */
export async function startMeasured(devices, options) {
  const folder = mkdtempSync(join(tmpdir(), 'bench-'))
  const environment = { NODE_OPTIONS: '' }
  /** The numbers that a script in the main process has noted down since the last question. */
  function measured(name) {
    const file = join(folder, name)
    writeFileSync(file, '')
    environment[`BENCH_${name.toUpperCase()}`] = file
    environment.NODE_OPTIONS += ` --import ${pathToFileURL(join(import.meta.dirname, `measure-${name}.js`))}`
    let seen = 0
    return () => {
      const numbers = readFileSync(file, 'utf8').split('\n').slice(0, -1).map(Number)
      const found = numbers.slice(seen)
      seen = numbers.length
      return found
    }
  }
  const blocks = measured('blocks')
  const reads = measured('reads')
  const device = await devices.start({ ...options, environment })

  /** How long the main process was busy without a pause, at most. */
  const longestBlock = () => blocks().reduce((longest, time) => Math.max(longest, time), 0)
  const bytesRead = () => reads().reduce((sum, size) => sum + size, 0)

  /** Key to frame, how long the note's file waits for the last key, and the main process meanwhile. */
  async function typing(note) {
    await device.openNote(note, 'bench')
    const expected = 'x'.repeat(KEYS)
    await device.press('Control+End', 'Enter')
    longestBlock()
    let last
    const keys = await keysOf(device.page, async () => {
      for (let key = 0; key < KEYS; key++) {
        await device.page.keyboard.press('x')
        last = performance.now()
        await delay(80)
      }
    })
    await device.until('the saved note', async () => (await device.read(`${note}.md`)).includes(expected))
    const saved = performance.now() - last
    const [median, slowest, block] = [keys[keys.length >> 1], keys.at(-1), longestBlock()].map(Math.round)
    return `a key is painted in ${median} ms, the slowest in ${slowest} ms; saved ${(saved / 1000).toFixed(1)} s after the last one; the main process is blocked for at most ${block} ms`
  }

  /** How long a save has to wait at most while something else is done. Creating a folder that is there waits as long. */
  async function longestWait(work) {
    const waits = await device.page.evaluateHandle(
      async (folder) => {
        const found = { longest: 0, isOver: false }
        const ask = async () => {
          const start = performance.now()
          await window.appBridge.runtimeFsMkdir(folder)
          found.longest = Math.max(found.longest, performance.now() - start)
          if (!found.isOver) setTimeout(() => void ask(), 100)
        }
        void ask()
        return found
      },
      join(device.vault, 'Folder 0'),
    )
    await work()
    return waits.evaluate((found) => {
      found.isOver = true
      return found.longest
    })
  }

  return { device, longestBlock, bytesRead, typing, longestWait }
}
