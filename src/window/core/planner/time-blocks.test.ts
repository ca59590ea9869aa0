import { expect, test } from 'vitest'
import { timeBlockGrammar as grammar, StaleTimeBlockError, type NewTimeBlock, type TimeBlockPatch } from './index.ts'

const block = (start: number, title: string): NewTimeBlock => ({ start: start * 60, end: start * 60 + 30, title })
const find = (text: string, title: string) => grammar.parse(text).find((one) => one.title === title)!

test('a new block takes its place in the day', () => {
  const cases: [note: string, added: NewTimeBlock, result: string][] = [
    ['', block(10, 'New'), '## Schedule\n- [ ] 10:00-10:30 New\n'],
    ['# Day\n\n\n', block(10, 'New'), '# Day\n\n## Schedule\n- [ ] 10:00-10:30 New\n'],
    [
      '## Schedule\n- 09:00-09:30 a\n    - [[link]]\n- 11:00-12:00 b\n',
      block(9, 'New'),
      '## Schedule\n- 09:00-09:30 a\n    - [[link]]\n- [ ] 09:00-09:30 New\n- 11:00-12:00 b\n',
    ],
    [
      '# schedule \n\n## Sub\n- 09:00-09:30 a\nwords\n# Next\n- 08:00-08:30 no\n',
      block(10, 'New'),
      '# schedule \n\n## Sub\n- 09:00-09:30 a\n- [ ] 10:00-10:30 New\nwords\n# Next\n- 08:00-08:30 no\n',
    ],
    // A heading within a code block doesn't count.
    [
      '```\n## Schedule\n```\n## Schedule\n\nwords',
      block(10, 'New'),
      '```\n## Schedule\n```\n## Schedule\n- [ ] 10:00-10:30 New\n\nwords',
    ],
    [
      'a',
      {
        start: 1380,
        end: 1440,
        title: ' Two\r\n lines ',
        tag: 'break',
        fields: { series: 'x', a: '1' },
        isTask: false,
      },
      'a\n\n## Schedule\n- 23:00-24:00 Two lines #break @series:x @a:1\n',
    ],
  ]
  expect(cases.map(([note, added]) => grammar.insert(note, added))).toEqual(cases.map(([, , result]) => result))
})

test('a change keeps what it does not name', () => {
  const cases: [line: string, patch: TimeBlockPatch, result: string][] = [
    ['  * 9.05 – 9.30 Call #meeting @b:1 @A:2', { title: 'Talk' }, '  - 09:05-09:30 Talk #meeting @b:1 @a:2'],
    ['- [/] 09:00-10:00 Call #x', { tag: null }, '- [/] 09:00-10:00 Call'],
    ['- [-] 09:00-10:00 Call', { end: 630 }, '- [-] 09:00-10:30 Call'],
    ['- [/] 09:00-10:00 Call', { done: false }, '- [ ] 09:00-10:00 Call'],
    ['- 09:00-10:00 Call', { done: true }, '- [x] 09:00-10:00 Call'],
    ['- [X] 09:00-10:00 Call @gcal:k', { title: ' ', fields: {} }, '- [x] 09:00-10:00 Call'],
  ]
  for (const [line, patch, result] of cases) {
    const text = `a\n${line}\nb`
    expect(grammar.update(text, grammar.parse(text)[0]!, patch)).toBe(`a\n${result}\nb`)
  }
})

test('a change keeps what somebody else has changed in the line since', () => {
  const call = find('- [ ] 09:00-10:00 Call', 'Call')
  const now = '## Schedule\n- 08:00-09:00 Run\n- [x] 09:00-10:30 Call #meeting @a:1'
  expect(grammar.update(now, call, { title: 'Talk' })).toBe(now.replace('Call', 'Talk'))
  expect(grammar.update(now, call, { start: 420 })).toContain('- [x] 07:00-10:30 Call #meeting @a:1\n- 08:00')
  expect(() => grammar.update(now, call, { fields: { b: '2' } })).toThrow(StaleTimeBlockError)
  for (const other of [now.replace('Call', 'Lunch'), now.replace('09:00-', '09:30-'), `${now}\n- 09:00-09:15 Call`])
    expect(() => grammar.update(other, call, { title: 'Talk' })).toThrow(StaleTimeBlockError)
})

test('what hangs below a block goes with it', () => {
  const text =
    '- List\n\t- [ ] 09:00-10:00 Call\n\t\t- ![[Plan.excalidraw.md#x|]] and [[Docs/Q1.md|First]]\n\t\t  more\n\n## Schedule\n'
  const call = find(text, 'Call')
  expect(call.attachments).toEqual([
    { target: 'Plan.excalidraw.md#x', label: 'Plan', embed: true, kind: 'sketch' },
    { target: 'Docs/Q1.md', label: 'First', embed: false, kind: 'note' },
  ])
  expect(grammar.attach(text, call, '[[new]]')).toContain('\t\t  more\n\t    - [[new]]\n\n')
  expect(grammar.move(text, call, { start: 600, end: 660 })).toBe(
    '- List\n\n## Schedule\n- [ ] 10:00-11:00 Call\n\t- ![[Plan.excalidraw.md#x|]] and [[Docs/Q1.md|First]]\n\t  more\n',
  )
})

test('a block is found where its line has gone, and left alone once it reads otherwise', () => {
  const text = '```\n- 08:00-09:00 code\n```\r\n- 10:00-11:00 b\r\n- 09:00-10:00 a\r\n- 11:00-11:00 none'
  expect(grammar.parse(text).map(({ title, line, raw }) => [title, line, raw])).toEqual([
    ['a', 4, '- 09:00-10:00 a'],
    ['b', 3, '- 10:00-11:00 b'],
  ])
  const a = find(text, 'a')
  expect(grammar.remove('new\n- 09:00-10:00 a\nc', a).content).toBe('new\nc')
  const changed = '- 09:00-10:00 a!'
  for (const edit of [
    () => grammar.remove(changed, a),
    () => grammar.update(changed, a, {}),
    () => grammar.move(changed, a, {}),
    () => grammar.attach(changed, a, ''),
  ])
    expect(edit).toThrow(StaleTimeBlockError)
})

test('notes and code below a block stay with it', () => {
  const notes = [
    '    Agenda',
    '',
    '    > a quotation',
    '    ```sh',
    'if [[ $a ]]; then',
    '',
    '- 12:00-13:00 code',
    '    ```',
    '',
  ]
  const own = notes.slice(0, -1)
  const text = ['## Schedule', '- 09:00-10:00 Call', ...notes, '- 11:00-12:00 Lunch', ''].join('\n')
  const call = find(text, 'Call')
  expect(call.childLines).toEqual(own)
  expect(call.attachments).toEqual([])
  expect(grammar.insert(text, block(10, 'New'))).toContain('\n    ```\n\n- [ ] 10:00-10:30 New\n- 11:00')
  expect(grammar.move(text, call, { start: 720, end: 780 })).toBe(
    ['## Schedule', '', '- 11:00-12:00 Lunch', '- 12:00-13:00 Call', ...own, ''].join('\n'),
  )
  // Code that never ends would take the rest of the day along.
  const open = '## Schedule\n- 09:00-10:00 Call\n    one\n    ```\n- 11:00-12:00 Lunch\n'
  expect(find(open, 'Call').childLines).toEqual(['    one'])
  expect(find(grammar.insert(open, block(10, 'New')), 'New')).toBeDefined()
  // Tabs and spaces may be mixed.
  expect(grammar.remove('    - 09:00-10:00 Call\n\t\t- a', find('    - 09:00-10:00 Call', 'Call')).childLines).toEqual([
    '    - a',
  ])
})

test('a deleted block takes along what stands directly below it', () => {
  const day = (...below: string[]) =>
    ['- 08:00-09:00 Run', '- 09:00-10:00 Call', ...below, '- 11:00-12:00 Lunch'].join('\n')
  const cases: [below: string[], lines: number, left: string[]][] = [
    [[], 0, []],
    [['    - [[Plan]]', '\t* ![[Call.excalidraw.md|Sketch]]'], 0, []],
    [['    - [[Plan]] first', '      more'], 2, []],
    [['    one', '', '    two', '      - three'], 1, ['', 'two', '  - three']],
    [['    ```', 'a', '', 'b', '    ```', '', '    ```', '', 'c', '    ```'], 4, ['', '```', '', 'c', '```']],
  ]
  for (const [below, lines, left] of cases) {
    const call = find(day(...below), 'Call')
    expect(grammar.countDeletedLines(call)).toBe(lines)
    expect(grammar.delete(day(...below), call)).toBe(['- 08:00-09:00 Run', ...left, '- 11:00-12:00 Lunch'].join('\n'))
  }
  // The user was not asked about this line.
  expect(() => grammar.delete(day('    new'), find(day(), 'Call'))).toThrow(StaleTimeBlockError)
})
