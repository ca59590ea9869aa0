import { mkdirSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { connectedVaultId, parseVaultConnections } from './vault-connections.ts'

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
  expect(parseVaultConnections(stored).state).toBe(state)
})

test('a folder that is gone stays bound, and a link stands for the folder to which it leads', () => {
  const root = tempFolder()
  const [vault, link, gone] = ['vault', 'link', 'gone'].map((name) => join(root, name)) as [string, string, string]
  mkdirSync(vault)
  symlinkSync(vault, link)
  const connections = JSON.stringify({ [vault]: 'one', [gone]: 'two' })
  expect([`${vault}/`, link, gone, root].map((folder) => connectedVaultId(connections, folder))).toEqual([
    'one',
    'one',
    'two',
    null,
  ])
  expect(connectedVaultId(JSON.stringify({ [link]: 'one' }), link)).toBeNull()
})
