import { expect, test, vi } from 'vitest'
import { encodeLockFile } from '#shared/files/lock-file.ts'
import { notesOf, testDevice } from '#tests/sync-engine/test-device.ts'

const A = 'c0000000-0000-4000-8000-00000000000a'
const B = 'c0000000-0000-4000-8000-00000000000b'
const C = 'c0000000-0000-4000-8000-00000000000c'
const D = 'c0000000-0000-4000-8000-00000000000d'
const TWO = 'First.\n\nSecond.\n'
/** As long as a locked file with this text is. */
const LOCKED_TWO = new TextDecoder().decode(encodeLockFile({ kind: 'entry' }, new Uint8Array(TWO.length + 28).fill(65)))

type Device = Awaited<ReturnType<typeof testDevice>>
/** A device on which one note is in sync. */
async function deviceWithNote(text = TWO) {
  const device = await testDevice()
  device.publish(A, '/Notes/Plan.md', text)
  expect(await device.sync()).toEqual(['applied'])
  return device
}

type Outcome = 'applied' | 'review'

interface Case {
  here?: (device: Device) => void | Promise<void>
  there: (device: Device) => void
  outcome: Outcome | Outcome[]
  notes: Record<string, string>
}

const cases: Record<string, Case> = {
  'a changed note': {
    there: (device) => device.publish(A, '/Notes/Plan.md', 'New.'),
    outcome: 'applied',
    notes: { '/Notes/Plan.md': 'New.' },
  },
  'a moved note': {
    there: (device) => device.publish(A, '/Old/Plan.md', TWO),
    outcome: 'applied',
    notes: { '/Old/Plan.md': TWO },
  },
  'a deleted note': { there: (device) => device.publish(A, '', null), outcome: 'applied', notes: {} },
  'changes of different paragraphs': {
    here: (device) => device.write('/Notes/Plan.md', TWO.replace('First', 'Here')),
    there: (device) => device.publish(A, '/Notes/Plan.md', TWO.replace('Second', 'There')),
    outcome: 'applied',
    notes: { '/Notes/Plan.md': 'Here.\n\nThere.\n' },
  },
  'a note changed here and moved there': {
    here: (device) => device.write('/Notes/Plan.md', 'Here.'),
    there: (device) => device.publish(A, '/Old/Plan.md', TWO),
    outcome: 'applied',
    notes: { '/Old/Plan.md': 'Here.' },
  },
  'changes of the same sentence': {
    here: (device) => device.write('/Notes/Plan.md', 'Here.'),
    there: (device) => device.publish(A, '/Notes/Plan.md', 'There.'),
    outcome: 'review',
    notes: { '/Notes/Plan.md': 'Here.' },
  },
  'a note changed here and deleted there': {
    here: (device) => device.write('/Notes/Plan.md', 'Here.'),
    there: (device) => device.publish(A, '', null),
    outcome: 'review',
    notes: { '/Notes/Plan.md': 'Here.' },
  },
  'a note that grew here while another device locked it': {
    here: (device) => device.write('/Notes/Plan.md', `${TWO}\nHere.\n`),
    there(device) {
      device.publish(A, '', null)
      device.publish(B, '/Notes/Plan.md.yorv-lock', 'Locked.')
    },
    outcome: ['review', 'applied', 'applied'],
    notes: { '/Notes/Plan (kept copy).md': 'Here.\n', '/Notes/Plan.md.yorv-lock': 'Locked.' },
  },
  'a note that another device moved into a protected folder while it was renamed here': {
    async here(device) {
      device.files.delete('/Notes/Plan.md')
      await device.create('/Notes/Trip.md', TWO, A)
    },
    there(device) {
      device.publish(A, '', null)
      device.publish(B, '/Private/Plan.md.yorv-lock', LOCKED_TWO)
    },
    outcome: ['review', 'applied', 'applied'],
    notes: { '/Private/Plan.md.yorv-lock': LOCKED_TWO },
  },
  'a note that another device deleted while it was renamed here, and locked one of its name': {
    async here(device) {
      device.files.delete('/Notes/Plan.md')
      await device.create('/Notes/Trip.md', TWO, A)
    },
    there(device) {
      device.publish(A, '', null)
      device.publish(B, '/Private/Plan.md.yorv-lock', 'Locked.')
    },
    outcome: ['review', 'applied'],
    notes: { '/Notes/Trip.md': TWO, '/Private/Plan.md.yorv-lock': 'Locked.' },
  },
  'a note that grew there after it was locked here': {
    here(device) {
      device.files.delete('/Notes/Plan.md')
      device.write('/Notes/Plan.md.yorv-lock', 'Locked.')
    },
    there: (device) => device.publish(A, '/Notes/Plan.md', `There.\n\n${TWO}`),
    outcome: ['review', 'applied'],
    notes: { '/Notes/Plan (kept copy).md': 'There.\n', '/Notes/Plan.md.yorv-lock': 'Locked.' },
  },
  'what was written there before the note was protected, while the same lines are changed here': {
    here: (device) => device.write('/Notes/Plan.md', 'Here.'),
    there(device) {
      device.publish(B, '/Notes/Plan.md.yorv-lock', 'Locked.')
      device.publish(A, `/Notes/Plan (kept copy ${'0'.repeat(32)}).md`, 'There.')
    },
    outcome: ['applied', 'applied'],
    notes: { '/Notes/Plan (kept copy).md': 'There.\nHere.', '/Notes/Plan.md.yorv-lock': 'Locked.' },
  },
  'a note changed here and deleted there beside a locked one of its name': {
    async here(device) {
      device.publish(B, '/Notes/Plan.md.yorv-lock', 'Locked.')
      device.publish(A, '/Notes/Plan.md', 'Newer.')
      await device.sync()
      device.write('/Notes/Plan.md', 'Here.')
    },
    there: (device) => device.publish(A, '', null),
    outcome: 'review',
    notes: { '/Notes/Plan.md': 'Here.', '/Notes/Plan.md.yorv-lock': 'Locked.' },
  },
  'several new notes': {
    there(device) {
      device.publish(B, '/Notes/New.md', 'One.')
      device.publish(C, '/Other/New.md', 'Two.')
      device.publish(D, '/Other/Newer.md', 'Three.')
    },
    outcome: 'applied',
    notes: { '/Notes/New.md': 'One.', '/Notes/Plan.md': TWO, '/Other/New.md': 'Two.', '/Other/Newer.md': 'Three.' },
  },
  'a new note whose place is taken': {
    here: (device) => device.write('/Notes/New.md', 'Here.'),
    there: (device) => device.publish(B, '/Notes/New.md', 'There.'),
    outcome: 'review',
    notes: { '/Notes/New.md': 'Here.', '/Notes/Plan.md': TWO },
  },
  'a new note that lies here already': {
    here: (device) => device.write('/Notes/New.md', 'Same.'),
    there: (device) => device.publish(B, '/Notes/New.md', 'Same.'),
    outcome: 'applied',
    notes: { '/Notes/New.md': 'Same.', '/Notes/Plan.md': TWO },
  },
  'a new note that was made here, too': {
    here: (device) => device.create('/Notes/New.md', 'Same.'),
    there: (device) => device.publish(B, '/Notes/New.md', 'Same.'),
    outcome: 'applied',
    notes: { '/Notes/New.md': 'Same.', '/Notes/Plan.md': TWO },
  },
  'another new note of the same name': {
    here: (device) => device.create('/Notes/New.md', 'Here.'),
    there: (device) => device.publish(B, '/Notes/New.md', 'There.'),
    outcome: 'review',
    notes: { '/Notes/New.md': 'Here.', '/Notes/Plan.md': TWO },
  },
  'a new note that was deleted here while it was sent': {
    here: async (device) => {
      await device.create('/Notes/New.md', 'Here.', B)
      await device.delete('/Notes/New.md', B)
    },
    there: (device) => device.publish(B, '/Notes/New.md', 'Here.'),
    outcome: 'review',
    notes: { '/Notes/Plan.md': TWO },
  },
  'new notes, one of them where one was deleted before it was sent': {
    here: async (device) => {
      await device.create('/Notes/New.md', 'Here.')
      device.files.delete('/Notes/New.md')
    },
    there(device) {
      device.publish(B, '/Notes/New.md', 'There.')
      device.publish(C, '/Other/New.md', 'Two.')
    },
    outcome: ['review', 'applied'],
    notes: { '/Notes/Plan.md': TWO, '/Other/New.md': 'Two.' },
  },
  'a note whose new name differs only in case': {
    there: (device) => device.publish(A, '/Notes/plan.md', 'New.'),
    outcome: 'applied',
    notes: { '/Notes/Plan.md': 'New.' },
  },
  'a note where a link lies': {
    here: (device) => void device.files.set('/Notes/New.md', null),
    there: (device) => device.publish(B, '/Notes/New.md', 'There.'),
    outcome: 'review',
    notes: { '/Notes/Plan.md': TWO },
  },
}

test.each(Object.entries(cases))('receiving %s', async (_name, { here, there, outcome, notes }) => {
  const device = await deviceWithNote()
  await here?.(device)
  there(device)
  expect(await device.sync()).toEqual([outcome].flat())
  expect(notesOf(device)).toEqual(notes)
})

// The numbered rules are those of `VaultPublisher`.

test.each(Object.entries(cases))(
  'rules 1 and 2: stopped before any write for %s, a device goes on where it was and has lost no text',
  async (_name, { here, there, notes }) => {
    for (let steps = 1, wasStopped = true; wasStopped; steps += 1) {
      const device = await deviceWithNote()
      await here?.(device)
      there(device)
      const before = Object.values(device.notes())
      wasStopped = await device.stopAfter(steps, () => device.sync())
      const where = `stopped after ${steps} writes`
      expect(device.everyText(), where).toEqual(expect.arrayContaining(before))
      await device.sync()
      expect(notesOf(device), where).toEqual(notes)
      expect(device.everyText(), where).toEqual(expect.arrayContaining(before))
    }
  },
)

/** A device that was stopped on its way to another device's change, at the first moment that fits. */
async function deviceStoppedWhen(fits: (device: Device) => boolean, path: string, text: string) {
  for (let steps = 1; ; steps += 1) {
    const device = await deviceWithNote()
    device.publish(A, path, text)
    await device.stopAfter(steps, () => device.sync())
    if (fits(device)) return device
  }
}

const keptPath = ({ files }: Device) => [...files.keys()].find((path) => path.endsWith('/before'))

test.each<[string, (device: Device) => string | undefined]>([
  [
    'the new text lies ready beside it',
    (device) => (device.everyText().includes('There.') ? '/Notes/Plan.md' : undefined),
  ],
  ['it was just moved aside, by a program that had opened it before', keptPath],
])('rule 3: what is written to a note while %s is kept for the user to choose', async (_moment, pathOf) => {
  const device = await deviceStoppedWhen((stopped) => pathOf(stopped) !== undefined, '/Notes/Plan.md', 'There.')
  device.write(pathOf(device)!, 'Here.')
  expect(await device.sync()).toEqual(['review'])
  expect(device.notes()).toEqual({ '/Notes/Plan.md': 'Here.' })
  const { reason, versions } = await device.firstConflict()
  expect(reason).toBe('preimage_changed')
  const texts = versions.flatMap(({ plaintext }) => (plaintext ? [new TextDecoder().decode(plaintext)] : []))
  expect(texts.toSorted()).toEqual(['Here.', 'There.'])
})

test('rule 4: while a conflict waits, a note that was on its way lies at its old place', async () => {
  const device = await deviceStoppedWhen((stopped) => Object.keys(stopped.notes()).length === 0, '/Old/Plan.md', TWO)
  device.write('/Old/Plan.md', 'Here.')
  expect(await device.sync()).toEqual(['review'])
  expect(device.notes()).toEqual({ '/Notes/Plan.md': TWO, '/Old/Plan.md': 'Here.' })
})

test('a run that another one replaces while it writes new notes places none of them', async () => {
  const device = await deviceWithNote()
  cases['several new notes']!.there(device)
  const { journal } = device
  const prepare = journal.prepareNewFiles.bind(journal)
  vi.spyOn(journal, 'prepareNewFiles').mockImplementationOnce(async (...given) => {
    const prepared = await prepare(...given)
    await journal.beginRun()
    return prepared
  })
  await expect(device.sync()).rejects.toThrow('stale-run')
  expect(device.notes()).toEqual({ '/Notes/Plan.md': TWO })
  await device.sync()
  expect(device.notes()).toEqual(cases['several new notes']!.notes)
})
