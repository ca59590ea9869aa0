import { expect, test } from 'vitest'
import { EDITOR_KEYS } from '#shared/settings/index.ts'
import { editorBench } from '#tests/editor-bench/index.ts'

const bench = editorBench()

test('the keys that the editor takes from the window are known to the settings', async () => {
  await bench.open('some wo|rds, some words', [['/tests/editor-bench/setups.ts', 'wholeEditor']])
  const taken = await bench.run((view) => {
    const doc = view.state.doc
    const { selection } = view.state
    // The characters of each key code, without and with Shift.
    const signs: [code: number, key: string][] = [
      [186, ';:'],
      [187, '=+'],
      [188, ',<'],
      [189, '-_'],
      [190, '.>'],
      [191, '/?'],
      [192, '`~'],
      [219, '[{'],
      [220, '\\|'],
      [221, ']}'],
      ...[...')!@#$%^&*('].map((sign, digit): [number, string] => [48 + digit, `${digit}${sign}`]),
      ...[...'abcdefghijklmnopqrstuvwxyz'].map((key): [number, string] => [
        key.toUpperCase().charCodeAt(0),
        key + key.toUpperCase(),
      ]),
    ]
    const found: string[] = []
    for (const [keyCode, [plain, shifted]] of signs)
      for (const modifier of ['', 'shift+', 'alt+']) {
        const isShift = modifier === 'shift+'
        const press = new KeyboardEvent('keydown', {
          key: isShift ? shifted : plain,
          keyCode,
          ctrlKey: true,
          shiftKey: isShift,
          altKey: modifier === 'alt+',
          bubbles: true,
          cancelable: true,
        })
        if (!view.contentDOM.dispatchEvent(press)) found.push(`mod+${modifier}${plain}`)
        view.dispatch({ changes: { from: 0, to: view.state.doc.length, insert: doc }, selection })
      }
    return found
  })
  expect(taken.toSorted()).toEqual([...EDITOR_KEYS].toSorted())
})
