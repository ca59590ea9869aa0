import { expect, test } from 'vitest'
import { createSyncBindingLease, type BindingLeaseToken } from './binding-lease.ts'
import { isPullStagingPath, isRecoveryQuarantinePath, pullStagingPath, recoveryRenamePath } from './staging-names.ts'

const a = { localVaultPath: '/v', remoteVaultId: 'a' }
const b = { localVaultPath: '/v/', remoteVaultId: 'b' }

function gate() {
  let open = () => {}
  return { opened: new Promise<void>((resolve) => (open = resolve)), open: () => open() }
}

test('one operation at a time on a folder, whatever its cloud vault, and a failure holds nobody up', async () => {
  const log: string[] = []
  const lease = createSyncBindingLease(async (folder) => {
    log.push(`enter ${folder}`)
    return { release: () => void log.push('leave') }
  })
  const { opened, open } = gate()
  const first = lease.runExclusive(a, () => opened.then(() => Promise.reject(new Error('failed'))))
  const second = lease.runExclusive(b, () => void log.push('second'))
  await lease.runExclusive({ ...a, localVaultPath: '/other' }, () => void log.push('other folder'))
  open()
  await expect(first).rejects.toThrow('failed')
  await second
  expect(log).toEqual(['enter /v', 'enter /other', 'other folder', 'leave', 'leave', 'enter /v', 'second', 'leave'])
})

test('the folder stays held until the work is done that its holder has started', async () => {
  const lease = createSyncBindingLease()
  const log: string[] = []
  const { opened, open } = gate()
  let kept: BindingLeaseToken | undefined
  await lease.runExclusive(a, (held) => {
    kept = held
    void lease.withLease(a, held, () => opened).then(() => log.push('nested'))
    expect(() => lease.assertLease(b, held)).toThrow('does not match')
    setImmediate(open)
  })
  log.push('released')
  expect(log).toEqual(['nested', 'released'])
  await expect(lease.withLease(a, kept, () => {})).rejects.toThrow('does not match')
})

test('the other engine is asked from the first operation on, or not at all', async () => {
  const lease = createSyncBindingLease()
  const refuse = () => Promise.reject(new Error('foundation-owns-root'))
  const running = lease.runExclusive(a, () => {})
  expect(() => lease.installAdmission(refuse)).toThrow('already in use')
  await running
  await Promise.resolve()
  lease.installAdmission(refuse)
  lease.installAdmission(refuse)
  await expect(lease.runExclusive(a, () => {})).rejects.toThrow('foundation-owns-root')
})

test('staged files are told by their names', () => {
  const id = 'ab'.repeat(32)
  expect(pullStagingPath('/notes/a.md', id)).toBe('/notes/.a.md.yorv-pull-abababababababababababab.tmp')
  expect(isPullStagingPath(`C:\\v${pullStagingPath('/a.md', id)}`)).toBe(true)
  expect(isRecoveryQuarantinePath(recoveryRenamePath('a.md', id).toUpperCase())).toBe(true)
  expect(() => pullStagingPath('/a.md', id.slice(1))).toThrow('Invalid sync pull operation identity')
  expect(() => recoveryRenamePath('/notes/', id)).toThrow('Invalid selective recovery path')
})
