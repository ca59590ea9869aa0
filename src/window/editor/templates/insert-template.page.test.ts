import { expect, test } from 'vitest'
import { editorBench } from '#tests/editor-bench/index.ts'

const bench = editorBench()

/** Starts two templates at once, and lets the first one have the clipboard it waits for only after `meanwhile`. */
async function insert(meanwhile: 'type' | 'leave') {
  await bench.open('one /meet two', [['extensions/setup/index.ts', 'heldRangesExtension']])
  return bench.run(async (view, act) => {
    let copy = (_text: string) => {}
    const clipboardReadText = () => new Promise<string>((resolve) => (copy = resolve))
    Object.assign(window, { appBridge: { clipboardReadText } })
    const { insertTemplateAtCursor } = (await window.bench.load(
      'templates/insert-template.ts',
    )) as typeof import('./insert-template.ts')
    const command = { view, from: 4, pos: 9, notePath: null }
    const first = insertTemplateAtCursor(command, '<{{clipboard}}\r\n{{cursor}}>')
    const second = await insertTemplateAtCursor(command, 'second')
    if (act === 'type')
      view.dispatch({
        changes: [
          { from: 0, insert: 'typed ' },
          { from: 9, insert: '!' },
        ],
      })
    else view.setState(view.state)
    copy('{{date}}<%x%>copied')
    return [await first, second]
  }, meanwhile)
}

test('a template takes the place of its command, wherever that stands by then', async () => {
  expect([await insert('type'), await bench.text()]).toEqual([[true, false], 'typed one <copied\n|>! two'])
})

test('nothing is written into a note that was opened meanwhile', async () => {
  expect([await insert('leave'), await bench.text()]).toEqual([[false, false], '|one /meet two'])
})
