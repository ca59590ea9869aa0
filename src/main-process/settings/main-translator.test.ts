import { expect, test } from 'vitest'
import { createMainTranslator } from './main-translator.ts'

test.each([
  ['en', 'notifications.tasksDueToday', { count: 1 }, '1 task due today'],
  ['en', 'notifications.tasksDueToday', { count: 0 }, '0 tasks due today'],
  ['en', 'contextMenu.createNote', { name: '<b>&' }, 'Create "<b>&"'],
  ['fr', 'notifications.tasksDueToday', { count: 0 }, '0 tâche à faire aujourd’hui'],
  ['ar', 'notifications.tasksOverdue', { count: 3 }, 'المهام المتأخرة: 3'],
  ['ar', 'contextMenu.addToDictionary', {}, 'Add to Dictionary'],
  ['auto', 'tray.openYorv', {}, 'Open Yorv'],
])('%s: %s with %o', (language, key, values, text) => {
  const { translate, setLanguage } = createMainTranslator()
  setLanguage(language)
  expect(translate(key, values)).toBe(text)
})
