import { expect, test, vi } from 'vitest'
import { settingsService, settingsStore } from '../settings/settings-store.ts'
import { uiController } from '../workspace/ui-controller.ts'
import { DEFAULT_BLOCK_TYPES, newBlockType, parseBlockTypes, type PlannerBlockType } from './block-types.ts'
import { plannerSettingsWriter } from './planner-settings.ts'

test("the user's own types come back after a reset, beside those that were added since", () => {
  const names = () => parseBlockTypes(settingsStore.getState().getSetting('planner.blockTypes')).map(({ name }) => name)
  // There is no page that could show them.
  vi.spyOn(settingsService, 'setSetting').mockImplementation((key, value) =>
    settingsStore.setState(({ settings }) => ({ settings: { ...settings, [key]: value } })),
  )
  const toast = vi.spyOn(uiController, 'showToast').mockReturnValue(undefined)
  const add = (name: string, types: readonly PlannerBlockType[]) =>
    plannerSettingsWriter.setTypes([...types, newBlockType(name, types)], 'add')
  add('Rowing', [])
  plannerSettingsWriter.dropTypes(DEFAULT_BLOCK_TYPES, 'reset')
  expect(names()).toEqual(DEFAULT_BLOCK_TYPES.map(({ name }) => name))
  add('Gym', DEFAULT_BLOCK_TYPES)
  toast.mock.calls[0]![2]!.onPress()
  expect(names()).toEqual(['Rowing', 'Gym'])
})
