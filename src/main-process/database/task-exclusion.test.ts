import { utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { createTaskReader } from './task-exclusion.ts'

let folder: string
beforeEach(() => (folder = tempFolder()))
afterEach(() => {
  vi.restoreAllMocks()
})

test('exclusions follow the settings file', () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  const file = join(folder, 'settings.json')
  let second = 1
  const save = (text: string) => {
    writeFileSync(file, text)
    utimesSync(file, ++second, second)
  }
  const reader = createTaskReader(file, () => '/v')
  const excluded = () => ['/v/Templates/a.md', '/v/Old/a.md'].map(reader.isTaskExcludedPath)
  const isTemplate = () => ['/v/Templates - Yorv/a.md', '/v/My/Forms/a.md'].map(reader.isTaskExcludedPath)

  expect(excluded()).toEqual([true, false])
  save('{"files.taskExcludedFolders": "Old", "tasks.globalFilter": "#t"}')
  expect(excluded()).toEqual([false, true])
  expect(reader.parseTasksFromContent('- [ ] a #t\n- [ ] b', '/v/a.md')).toHaveLength(1)
  expect(isTemplate()).toEqual([true, false])
  save('{"files.templatesFolder": "/My/Forms/"}')
  expect(isTemplate()).toEqual([false, true])
  save('{"files.templatesFolder": "."}')
  expect(isTemplate()).toEqual([false, false])
  expect(warn).not.toHaveBeenCalled()
  save('{"files.')
  expect(excluded()).toEqual([true, false])
  expect(warn).toHaveBeenCalledTimes(1)
})
