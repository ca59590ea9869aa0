// How long a key press takes to be painted, and a long note to open: our editor beside a bare one, in Chromium.
// node scripts/bench/editor.js [keys]
import { fileURLToPath } from 'node:url'
import { createServer } from 'vite'

const keys = Number(process.argv[2] ?? 200)
const rounds = 4
const limits = { typing: 1.5, opening: 2 }

/** The same text in every run, with a bit of everything that notes hold. */
function note(size) {
  const words = 'lorem ipsum dolor sit amet consectetur adipiscing elit sed do eiusmod tempor incididunt ut labore'.split(' ')
  let seed = 12345
  const random = (below) => (seed = (seed * 1103515245 + 12345) & 0x7fffffff) % below
  const dressed = [
    (word) => `**${word}**`,
    (word) => `[[${word}]]`,
    (word) => `#${word}`,
    (word) => `\`${word}\``,
    (word) => `[${word}](https://example.com/${word})`,
    (word) => (random(3) ? `==${word}==` : random(2) ? `$${word[0]}^2$` : `<u>${word}</u>`),
  ]
  const text = (count) =>
    Array.from({ length: count }, () => {
      const word = words[random(words.length)]
      return (dressed[random(60)] ?? String)(word)
    }).join(' ')
  const blocks = [
    () => `## ${text(5)}`,
    () => `- ${text(8)}\n- [ ] ${text(6)}\n  - ${text(5)}`,
    () => `> ${text(20)}`,
    () => `> [!tip] ${text(3)}\n> ${text(20)}`,
    () => '```js\nconst a = 1\nrun(a)\n```',
    () => `| a | b |\n|---|---|\n| ${text(2)} | ${text(2)} |`,
  ]
  let note = '# Bench\n\n'
  while (note.length < size) note += `${(blocks[random(14)] ?? (() => text(40 + random(60))))()}\n\n`
  return note
}

const at = (values, share) => values.toSorted((a, b) => a - b)[Math.floor((values.length - 1) * share)]

/** Runs in the page: types into the middle of a paragraph and answers how long each key took. */
async function type({ count }) {
  const { view } = window.bench
  const painted = () =>
    new Promise((resolve) =>
      requestAnimationFrame(() => {
        const { port1, port2 } = new MessageChannel()
        port1.onmessage = () => resolve(performance.now())
        port2.postMessage(null)
      }),
    )
  const times = []
  for (let index = 0; index < count; index++) {
    const started = performance.now()
    document.execCommand('insertText', false, index % 6 === 5 ? ' ' : 'abcde'[index % 5])
    // The editor would read the change from the page a moment later.
    view.observer.flush()
    times.push((await painted()) - started)
    await new Promise((resolve) => setTimeout(resolve, 4))
  }
  return times
}

const server = await createServer({
  root: fileURLToPath(new URL('../..', import.meta.url)),
  logLevel: 'error',
  server: { middlewareMode: true, hmr: false, watch: null, ws: false },
})
const { startEditorBench } = await server.ssrLoadModule('/tests/editor-bench/index.ts')
// Without a frame rate, a frame comes as soon as it is ready.
const bench = await startEditorBench(['--disable-frame-rate-limit', '--disable-gpu-vsync'])
const editors = { bare: [['/tests/editor-bench/setups.ts', 'bareEditor']], ours: [['/tests/editor-bench/setups.ts', 'liveEditor']] }
let failed = false

function report(name, bare, ours, limit) {
  const ratio = ours / bare
  if (ratio > limit) failed = true
  console.log(`${name}: bare ${bare.toFixed(1)} ms, ours ${ours.toFixed(1)} ms, ${ratio.toFixed(2)} times (at most ${limit})`)
}

try {
  for (const size of [10_000, 1_000_000]) {
    const text = note(size)
    const cursor = text.indexOf(' ', text.indexOf('\n\n', size / 2) + 30)
    const times = { bare: [], ours: [] }
    for (let round = 0; round <= rounds; round++) {
      for (const [name, parts] of Object.entries(editors)) {
        await bench.open(`${text.slice(0, cursor)}|${text.slice(cursor)}`, parts)
        await bench.run((view) => view.dispatch({ scrollIntoView: true }))
        await bench.page.waitForTimeout(size > 100_000 ? 3000 : 500)
        const found = await bench.page.evaluate(type, { count: Math.ceil(keys / rounds) })
        // The first round warms up.
        if (round) times[name].push(...found)
      }
    }
    const label = size < 100_000 ? '10 KB' : '1 MB'
    report(`A key in ${label}, half of them`, at(times.bare, 0.5), at(times.ours, 0.5), limits.typing)
    report(`A key in ${label}, 99 of 100`, at(times.bare, 0.99), at(times.ours, 0.99), limits.typing)
  }

  const text = note(1_000_000)
  const opened = { bare: [], ours: [] }
  for (let round = 0; round <= 8; round++) {
    for (const [name, parts] of Object.entries(editors)) {
      const time = await bench.page.evaluate(
        async ([text, parts]) => {
          const started = performance.now()
          await window.bench.open(text, parts, 0)
          await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))
          return performance.now() - started
        },
        [text, parts],
      )
      if (round) opened[name].push(time)
      await bench.page.waitForTimeout(1500)
    }
  }
  report('Opening 1 MB', at(opened.bare, 0.5), at(opened.ours, 0.5), limits.opening)
} finally {
  await bench.close()
  await server.close()
}
process.exitCode = failed ? 1 : 0
