import { createRoot } from 'react-dom/client'
import '#core/ui/theme/index.css'
import { noteRecordFromScan } from '#core/note-files/note-records.ts'
import { createFakeBridge } from '#core/testing/fake-bridge.ts'
import { appStore } from '#core/workspace/index.ts'
import VisualMaps from '#features/visual-maps/visual-maps.tsx'

declare global {
  interface Window {
    graphBench: {
      /** Makes a vault with 1.8 links a note. */
      prepare(count: number): void
      show(): void
      /** The same links as one path on a canvas, drawn again for each move. */
      openBare(count: number): void
      /** Moves the bare canvas. */
      moveBare(x: number): void
    }
  }
}

const LINKS = 1.8
let seed = 1
const random = () => (seed = (seed * 16807) % 2147483647) / 2147483647
/** Most links lead to a few notes, as in a real vault. */
const linksOf = (count: number) =>
  Array.from({ length: Math.round(count * LINKS) }, () => [
    Math.floor(random() * count),
    Math.floor(random() ** 3 * count),
  ])
const pathOf = (note: number) => `/vault/Note ${String(note).padStart(6, '0')}.md`

let rows: { place: number; source_path: string; target_path: string; target_name: string }[] = []
const { bridge } = createFakeBridge({ vaultPath: '/vault', notes: {} })
Object.assign(bridge, {
  runtimeDbQuery: async (sql: string, [, place = 0]: number[] = []) => {
    const limit = Number(/LIMIT (\d+)/.exec(sql)?.[1])
    // Between two answers, the window can do other work.
    await new Promise((resolve) => setTimeout(resolve))
    return sql.includes('FROM backlinks') ? structuredClone(rows.slice(place, place + limit)) : []
  },
})
Object.assign(window, { appBridge: bridge })

const root = createRoot(document.getElementById('screen')!)
const bare = document.getElementById('bare') as HTMLCanvasElement
const context = bare.getContext('2d')!
let lines: number[][] = []

window.graphBench = {
  prepare(count) {
    root.render(null)
    bare.hidden = true
    const links = linksOf(count).sort(([one], [other]) => one! - other!)
    rows = links.map(([source, target], at) => ({
      place: at + 1,
      source_path: pathOf(source!),
      target_path: pathOf(target!),
      target_name: '',
    }))
    const now = new Date()
    const notes = Array.from({ length: count }, (_, note) =>
      noteRecordFromScan({ path: pathOf(note), name: '', created: now, modified: now, isDirectory: false }),
    )
    appStore.setState({ notes })
  },
  show: () => root.render(<VisualMaps />),
  openBare(count) {
    root.render(null)
    bare.hidden = false
    const places = Array.from({ length: count }, () => [random() * 1200, random() * 750])
    lines = linksOf(count).map(([source, target]) => [...places[source!]!, ...places[target!]!])
  },
  moveBare(x) {
    context.setTransform(1, 0, 0, 1, 0, 0)
    context.clearRect(0, 0, 1200, 750)
    context.setTransform(1, 0, 0, 1, x, 0)
    context.strokeStyle = 'rgb(0 0 0 / .13)'
    context.beginPath()
    for (const [x1, y1, x2, y2] of lines) {
      context.moveTo(x1!, y1!)
      context.lineTo(x2!, y2!)
    }
    context.stroke()
  },
}
