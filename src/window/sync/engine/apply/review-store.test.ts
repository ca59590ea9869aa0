import { expect, test } from 'vitest'
import { notesOf, testDevice, withoutNumber } from '#tests/sync-engine/test-device.ts'
import type { ReviewChoice } from '../journal/index.ts'
import type { ReviewView } from './review-store.ts'

const A = 'c0000000-0000-4000-8000-00000000000a'
const B = 'c0000000-0000-4000-8000-00000000000b'
const LONG = `/${'ä'.repeat(120)}.md`

type Device = Awaited<ReturnType<typeof testDevice>>

const versionOf = (view: ReviewView, label: string) => view.versions.find(({ labels }) => labels.includes(label))!.id
const remote = (view: ReviewView) => versionOf(view, `Remote version ${view.remoteRevision}`)
const take = (versionId: string): ReviewChoice => ({ kind: 'version', versionId })
const takeBoth = (view: ReviewView): ReviewChoice => ({
  kind: 'keep_both',
  primaryVersionId: view.localVersionId!,
  copyVersionId: remote(view),
})

interface Case {
  path?: string
  here: (device: Device, path: string) => unknown
  there: (device: Device, path: string) => void
  choose: (view: ReviewView) => ReviewChoice
  /** The number in the name of a copy is left out. */
  notes: Record<string, string>
  moved?: [string, string | null][]
  replacedBy?: ReviewView['replacedBy']
}

const bothChanged: Pick<Case, 'here' | 'there'> = {
  here: (device, path) => device.write(path, 'Here.'),
  there: (device, path) => device.publish(A, path, 'There.'),
}

const cases: Record<string, Case> = {
  'both versions': {
    ...bothChanged,
    choose: takeBoth,
    notes: { '/Plan.md': 'Here.', '/Plan (kept copy).md': 'There.' },
  },
  'both versions of a note with a long name': {
    path: LONG,
    ...bothChanged,
    choose: takeBoth,
    notes: { [LONG]: 'Here.', [`/${'ä'.repeat(103)} (kept copy).md`]: 'There.' },
  },
  'the version of this device': {
    ...bothChanged,
    choose: (view) => take(view.localVersionId!),
    notes: { '/Plan.md': 'Here.' },
  },
  'the remote version of an attachment': {
    path: '/.yorv/attachments/plan.pdf',
    ...bothChanged,
    choose: (view) => take(remote(view)),
    notes: { '/.yorv/attachments/plan.pdf': 'There.' },
  },
  'the remote version, which has moved': {
    here: (device, path) => device.write(path, 'Here.'),
    there: (device) => device.publish(A, '/Old/Plan.md', 'There.'),
    choose: (view) => take(remote(view)),
    notes: { '/Old/Plan.md': 'There.' },
    moved: [['/Plan.md', '/Old/Plan.md']],
  },
  'what was written in a drawing while another device locked it': {
    path: '/Plan.excalidraw',
    here: (device, path) => device.write(path, 'Here.'),
    there: (device, path) => {
      device.publish(B, `${path}.yorv-lock`, 'Locked.')
      device.publish(A, path, null)
    },
    choose: (view) => take(view.localVersionId!),
    notes: { '/Plan (kept copy).excalidraw': 'Here.', '/Plan.excalidraw.yorv-lock': 'Locked.' },
    replacedBy: 'locked',
    moved: [['/Plan.excalidraw', '/Plan (kept copy).excalidraw']],
  },
  'what another device wrote in a drawing that was locked here': {
    path: '/Plan.excalidraw',
    here: (device, path) => {
      device.files.delete(path)
      device.write(`${path}.yorv-lock`, 'Here.')
    },
    there: (device, path) => device.publish(A, path, 'There.'),
    choose: (view) => take(remote(view)),
    notes: { '/Plan (kept copy).excalidraw': 'There.', '/Plan.excalidraw.yorv-lock': 'Here.' },
    replacedBy: 'locked',
    moved: [['/Plan.excalidraw', '/Plan (kept copy).excalidraw']],
  },
  'a drawing that was renamed here while another device locked it': {
    path: '/Plan.excalidraw',
    here: (device, path) => {
      device.files.delete(path)
      return device.create('/Trip.excalidraw', 'Here.', A)
    },
    there: (device, path) => {
      device.publish(B, `${path}.yorv-lock`, 'Locked.')
      device.publish(A, path, null)
    },
    choose: (view) => take(view.localVersionId!),
    notes: { '/Plan.excalidraw.yorv-lock': 'Locked.', '/Trip (kept copy).excalidraw': 'Here.' },
    replacedBy: 'locked',
    moved: [['/Trip.excalidraw', '/Trip (kept copy).excalidraw']],
  },
  'what was written in a drawing while another device moved it into a protected folder': {
    path: '/Plan.excalidraw',
    here: (device, path) => device.write(path, 'Here.'),
    there: (device, path) => {
      device.publish(A, path, null)
      device.publish(B, `/Private${path}.yorv-lock`, 'Locked.')
    },
    choose: (view) => take(view.localVersionId!),
    notes: { '/Plan (kept copy).excalidraw': 'Here.', '/Private/Plan.excalidraw.yorv-lock': 'Locked.' },
    replacedBy: 'locked',
    moved: [['/Plan.excalidraw', '/Plan (kept copy).excalidraw']],
  },
  'what another device wrote in a drawing that was moved into a protected folder here': {
    path: '/Plan.excalidraw',
    here: (device, path) => device.files.delete(path),
    there: (device, path) => {
      device.publish(A, path, 'There.')
      // The cloud vault tells of what this device has sent, too.
      device.publish(B, `/Private${path}.yorv-lock`, 'Here.')
    },
    choose: (view) => take(remote(view)),
    notes: { '/Plan (kept copy).excalidraw': 'There.', '/Private/Plan.excalidraw.yorv-lock': 'Here.' },
    replacedBy: 'locked',
    moved: [['/Plan.excalidraw', '/Plan (kept copy).excalidraw']],
  },
  'what was written in a locked note while another device unlocked it': {
    path: '/Plan.md.yorv-lock',
    here: (device, path) => device.write(path, 'Here.'),
    there: (device, path) => {
      device.publish(B, '/Plan.md', 'Unlocked.')
      device.publish(A, path, null)
    },
    choose: (view) => take(view.localVersionId!),
    notes: { '/Plan (kept copy).md.yorv-lock': 'Here.', '/Plan.md': 'Unlocked.' },
    replacedBy: 'plain',
    moved: [['/Plan.md.yorv-lock', '/Plan (kept copy).md.yorv-lock']],
  },
  'the deletion': {
    here: (device, path) => device.write(path, 'Here.'),
    there: (device, path) => device.publish(A, path, null),
    choose: (view) => take(remote(view)),
    notes: {},
    moved: [['/Plan.md', null]],
  },
}

async function deviceWithConflict({ path = '/Plan.md', here, there }: Pick<Case, 'path' | 'here' | 'there'>) {
  const device = await testDevice()
  device.publish(A, path, 'Old.')
  await device.sync()
  await here(device, path)
  there(device, path)
  expect(await device.sync()).toContain('review')
  const view = await device.firstConflict()
  return { device, view }
}

async function resolve(device: Device, { caseId, token }: ReviewView, choice: ReviewChoice) {
  const run = await device.journal.beginRun()
  return device.reconciler.resolve(run, { id: device.newId(), caseId, token, choice })
}

async function expectSettled(device: Device, { notes, moved = [] }: Case, where: string) {
  expect(notesOf(device), where).toEqual(notes)
  const last = device.movedNotes.slice(-1).map((paths) => paths.map((path) => path && withoutNumber(path)))
  expect(last, where).toEqual(moved)
  expect((await device.journal.status()).conflicts, where).toBe(0)
}

test.each(Object.entries(cases))('choosing %s', async (name, given) => {
  const { device, view } = await deviceWithConflict(given)
  expect(view.replacedBy).toBe(given.replacedBy ?? null)
  expect(await resolve(device, view, given.choose(view))).toMatchObject({ outcome: 'resolved' })
  await expectSettled(device, given, name)
})

test.each(Object.entries(cases))(
  'choosing %s ends when the conflicts are opened again, before whichever write it was stopped',
  async (_name, given) => {
    for (let steps = 1, wasStopped = true; wasStopped; steps += 1) {
      const { device, view } = await deviceWithConflict(given)
      wasStopped = await device.stopAfter(steps, () => resolve(device, view, given.choose(view)))
      const where = `stopped after ${steps} writes`
      expect(device.everyText(), where).toContain('Here.')
      const run = await device.journal.beginRun()
      // If the user's choice was not stored yet, it has to be made again.
      if ((await device.reconciler.list(run)).length > 0) {
        const again = await device.firstConflict()
        await resolve(device, again, given.choose(again))
      }
      await expectSettled(device, given, where)
    }
  },
)

test('a choice counts only for what was shown', async () => {
  const { device, view } = await deviceWithConflict(cases['both versions']!)
  device.write('/Plan.md', 'Later.')
  await expect(resolve(device, view, takeBoth(view))).rejects.toThrow('Sync review: review-changed')
  device.publish(A, '/Plan.md', 'Even later.')
  const current = await device.firstConflict()
  // What comes later waits behind the conflict.
  expect(await device.sync()).toEqual([])
  await expect(resolve(device, current, takeBoth(current))).rejects.toThrow('Sync review: review-changed')
  expect(device.notes()).toEqual({ '/Plan.md': 'Later.' })

  const latest = await device.firstConflict()
  await resolve(device, latest, takeBoth(latest))
  expect(notesOf(device)).toEqual({ '/Plan.md': 'Later.', '/Plan (kept copy).md': 'Even later.' })
})

test('a conflict can be settled however often another device goes on writing', async () => {
  const { device, view } = await deviceWithConflict(cases['both versions']!)
  for (let edit = 1; edit <= 300; edit += 1) {
    device.publish(A, '/Plan.md', `There, edited ${edit} times.`)
    if (edit % 60 === 0) expect(await device.sync()).toEqual([])
  }
  const latest = await device.firstConflict()
  expect(latest.versions.map(({ id }) => id)).toEqual(expect.arrayContaining(view.versions.map(({ id }) => id)))
  await resolve(device, latest, takeBoth(latest))
  expect(notesOf(device)).toEqual({ '/Plan.md': 'Here.', '/Plan (kept copy).md': 'There, edited 300 times.' })
  device.publish(A, '/Plan.md', 'Later.')
  expect(await device.sync()).toEqual(['review'])
})

test('whoever takes back the own words during a conflict can still choose them', async () => {
  const { device, view } = await deviceWithConflict(cases['both versions']!)
  device.write('/Plan.md', 'Old.')
  device.publish(A, '/Plan.md', 'There, and later.')
  expect(await device.sync()).toEqual([])
  const latest = await device.firstConflict()
  await resolve(device, latest, take(view.localVersionId!))
  expect(device.notes()).toEqual({ '/Plan.md': 'Here.' })
})

test('a note that was deleted on both sides after an edit is no conflict', async () => {
  const { device, view } = await deviceWithConflict({
    here: ({ files }, path) => files.delete(path),
    there: ({ publish }, path) => publish(A, path, 'Edited.'),
  })
  device.publish(A, '/Plan.md', null)
  expect(await device.sync()).toEqual([])
  expect(await device.journal.status()).toMatchObject({ conflicts: 0, caughtUp: true })
  // The conflict was still on the screen.
  const run = await device.journal.beginRun()
  expect(await device.reconciler.preview(run, view.caseId)).toBeNull()
  await expect(resolve(device, view, take(remote(view)))).rejects.toThrow('Sync review: review-changed')
  device.publish(A, '/Plan.md', 'Back.')
  await device.sync()
  expect(device.notes()).toEqual({ '/Plan.md': 'Back.' })
})

test('a note that another device has deleted again no longer wants the place of one that lies here', async () => {
  const device = await testDevice()
  device.write('/Plan.md', 'Here.')
  device.publish(A, '/Plan.md', 'There.')
  expect(await device.sync()).toEqual(['review'])
  device.publish(A, '/Plan.md', null)
  await device.sync()
  expect((await device.journal.status()).conflicts).toBe(0)
  expect(device.notes()).toEqual({ '/Plan.md': 'Here.' })
})

test('a text that was found in the way is shown, though the note is deleted on both sides', async () => {
  let device: Device
  // Cut off when the note had just been placed.
  for (let steps = 1; ; steps += 1) {
    device = await testDevice()
    device.publish(A, '/Plan.md', 'New.')
    await device.stopAfter(steps, () => device.sync())
    if (device.notes()['/Plan.md']) break
  }
  device.write('/Plan.md', 'Here.')
  expect(await device.sync()).toEqual(['review'])
  device.files.delete('/Plan.md')
  device.publish(A, '/Plan.md', null)
  await device.sync()
  const view = await device.firstConflict()
  const shown = view.versions.find(({ id }) => id === view.localVersionId)
  expect(shown && new TextDecoder().decode(shown.plaintext!)).toBe('Here.')
  await resolve(device, view, take(shown!.id))
  expect(device.notes()).toEqual({ '/Plan.md': 'Here.' })
})
