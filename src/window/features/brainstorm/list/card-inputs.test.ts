import { expect, test } from 'vitest'
import { appStore, navigationController } from '#core/workspace/index.ts'
import { cardsForCurrentNote } from './card-inputs.ts'

test('the current note is the one from which the user came to the dashboard', () => {
  appStore.setState({ vaultPath: '/v' })
  for (const name of ['Oak.md', 'Ash.md']) appStore.getState().openNote(`/v/${name}`, true)
  appStore.getState().setActiveTab(appStore.getState().tabs[0]!.id)
  navigationController.openDashboard()
  const titles = cardsForCurrentNote([{ path: '/v/Elm.md' }, { path: '/v/Oak.md' }]).map(({ title }) => title)
  expect(titles).toEqual(['Oak', 'Elm'])
})
