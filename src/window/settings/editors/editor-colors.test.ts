import { expect, test, vi } from 'vitest'
import { parseEditorStyles, withThemeColors } from './editor-colors.ts'

test('a theme without colours leaves nothing behind, and the other themes keep theirs', () => {
  const styles = { nord: { h1: '#ffffff' }, default: { h2: '#000000' } }
  expect([withThemeColors(styles, 'default', {}), withThemeColors(styles, 'dracula', { h1: '#123456' })]).toEqual([
    { nord: { h1: '#ffffff' } },
    { ...styles, dracula: { h1: '#123456' } },
  ])
})

test('unreadable styles count as none', () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  expect(['', '{', '[1]', 'null', '{"nord":{}}'].map(parseEditorStyles)).toEqual([{}, {}, {}, {}, { nord: {} }])
  expect(warn).toHaveBeenCalledTimes(3)
  warn.mockRestore()
})
