import { mkdirSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { connectedVaultId, parseVaultConnections } from './vault-connections.ts'

const asIs = (path: string) => path

test.each([
  ['nothing', null, 'empty'],
  ['no members', '{}', 'empty'],
  ['two folders side by side', '{"/a/notes":"one","/a/notes 2":"two"}', 'verified'],
  ['a list', '[]', 'unverified'],
  ['no JSON', '{"/a', 'unverified'],
  ['a relative folder', '{"a":"one"}', 'unverified'],
  ['the root of the disk', '{"/":"one"}', 'unverified'],
  ['a closing slash', '{"/a/":"one"}', 'unverified'],
  ['a folder of 4097 characters', JSON.stringify({ [`/${'a'.repeat(4096)}`]: 'one' }), 'unverified'],
  ['an empty id', '{"/a":""}', 'unverified'],
  ['an id of 201 characters', JSON.stringify({ '/a': 'x'.repeat(201) }), 'unverified'],
  ['an id with a tab', '{"/a":"o\\tne"}', 'unverified'],
  ['one cloud vault for two folders', '{"/a":"one","/b":"one"}', 'unverified'],
  ['a folder within another', '{"/a":"one","/a/b":"two"}', 'unverified'],
])('connections with %s', (_what, stored, state) => {
  expect(parseVaultConnections(stored, asIs).state).toBe(state)
})

test('a folder that became a link is not trusted, one that is gone stays bound', () => {
  const root = tempFolder()
  const [vault, link, gone] = ['vault', 'link', 'gone'].map((name) => join(root, name)) as [string, string, string]
  mkdirSync(vault)
  symlinkSync(vault, link)
  expect(connectedVaultId(JSON.stringify({ [vault]: 'one', [gone]: 'two' }), `${vault}/`)).toBe('one')
  expect(connectedVaultId(JSON.stringify({ [vault]: 'one', [gone]: 'two' }), root)).toBeNull()
  expect(connectedVaultId(JSON.stringify({ [link]: 'one' }), link)).toBeNull()
})
