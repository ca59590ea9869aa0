import { expect, test } from 'vitest'
import { createAppStore } from '#core/workspace/index.ts'
import { followGuideTab } from './guide-tab.ts'

test('only closing the guide counts as closing the guide', () => {
  const actions: string[] = []
  const store = createAppStore()
  followGuideTab({ guide: (action) => void actions.push(action) }, store)
  store.getState().openNewTab()
  store.getState().openNewTab()
  const [guide, other] = store.getState().tabs
  store.setState({ tabs: [{ ...guide!, kind: 'get-started' }, other!] })
  store.getState().closeTab(other!.id)
  store.getState().closeTab(guide!.id)
  expect(actions).toEqual(['closed'])
})
