import { expect, test } from 'vitest'
import { registerMarkdownFileAssociations } from './file-associations.ts'

test('a path with blanks is quoted for the registry, and every entry is written in the user’s own part', async () => {
  const commands: string[][] = []
  await registerMarkdownFileAssociations('C:\\My Apps\\Yorv.exe', async (_program, args) => void commands.push(args))
  expect(commands).toHaveLength(15)
  expect(commands.every(([verb, key]) => verb === 'add' && key!.startsWith('HKCU\\'))).toBe(true)
  expect(commands[2]).toEqual([
    'add',
    'HKCU\\Software\\Classes\\Yorv.Markdown\\shell\\open\\command',
    '/ve',
    '/t',
    'REG_SZ',
    '/d',
    '"C:\\My Apps\\Yorv.exe" "%1"',
    '/f',
  ])
})
