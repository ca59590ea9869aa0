import { randomBytes } from 'node:crypto'
import { expect, test } from 'vitest'
import { createKeystore } from './keystore.ts'

test('without a keyring nothing is sealed', async () => {
  const log: string[] = []
  const keystore = createKeystore({
    fetchKey: () => Promise.reject(new Error('no bus')),
    log: (line) => log.push(line),
  })
  await keystore.ready
  expect([keystore.available(), log.length]).toEqual([false, 1])
  expect(() => keystore.seal('secret')).toThrow('not available')
})

test('a keyring that the user unlocks late is still used', async () => {
  let unlock = (_: Uint8Array) => {}
  const fetchKey = () => new Promise<Uint8Array>((resolve) => (unlock = resolve))
  const keystore = createKeystore({ fetchKey, patience: 10, log: () => {} })
  await keystore.ready
  expect([keystore.available(), await keystore.unlock()]).toEqual([false, false])
  const late = keystore.unlock({ isPatient: true })
  unlock(randomBytes(32))
  expect(await late).toBe(true)
  const sealed = keystore.seal('secret “ü”')
  expect(keystore.unseal(sealed)).toBe('secret “ü”')
  for (const at of [0, 5, 20, sealed.length - 1]) {
    const changed = Uint8Array.from(sealed)
    changed[at]! ^= 1
    expect(() => keystore.unseal(changed)).toThrow()
  }
})

test('a keyring that refused is asked again on request, once for all who wait', async () => {
  const answers = [Promise.reject(new Error('no bus')), Promise.resolve(randomBytes(32))]
  const keystore = createKeystore({ fetchKey: () => answers.shift()!, log: () => {} })
  expect(await keystore.unlock()).toBe(false)
  expect(await Promise.all([keystore.unlock(), keystore.unlock()])).toEqual([true, true])
})
