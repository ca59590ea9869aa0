import { expect, test } from 'vitest'
import { settingsStore } from '#core/settings/index.ts'
import { appStore } from '#core/workspace/index.ts'
import { DAILY_NOTE_FORMATS, formatDailyNoteName } from '#shared/paths/index.ts'
import { plannerChangeSignature } from './planner-change-signature.ts'

const FOLDER = '/vault/Daily Notes - Yorv'

test.each(DAILY_NOTE_FORMATS)('a save of a daily note is noticed when it is named as %s', (format) => {
  const own = `${FOLDER}/${formatDailyNoteName(new Date(2027, 0, 6), format)}.md`
  const other = `${FOLDER}/${formatDailyNoteName(new Date(2027, 0, 9), format)}.md`
  const series = `${FOLDER}/Recurring blocks.md`
  const record = (path: string) => ({
    path,
    name: path,
    isDirectory: false,
    modified: new Date(0),
    created: new Date(0),
  })
  settingsStore.setState(({ settings }) => ({ settings: { ...settings, 'dailyNotes.dateFormat': format } }))
  appStore.setState({ vaultPath: '/vault', notes: [own, other, series].map(record) as never })
  const changesWith = (path: string) => {
    const before = plannerChangeSignature(['2027-01-05', '2027-01-06'])
    appStore.getState().updateNoteContent(path, 'new')
    return plannerChangeSignature(['2027-01-05', '2027-01-06']) !== before
  }
  expect([own, other, series].map(changesWith)).toEqual([true, false, true])
})
