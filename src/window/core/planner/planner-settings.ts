import { useMemo } from 'react'
import { useShallow } from 'zustand/react/shallow'
import type { SettingKey, SettingsMap } from '#shared/settings/index.ts'
import { settingsService, settingsStore } from '../settings/settings-store.ts'
import { uiController } from '../workspace/ui-controller.ts'
import { trackEvent } from '../telemetry/track-event.ts'
import { parseBlockTypes, serializeBlockTypes, type PlannerBlockType } from './block-types.ts'
import type { WeekStart } from './planner-dates.ts'
import { resolveTimeFormat, type PlannerTimeFormat } from './planner-times.ts'

export interface PlannerSettings {
  /** Minutes of the day. */
  workStart: number
  workEnd: number
  weekStart: WeekStart
  showWeekends: boolean
  defaultDuration: number
  timeFormatSetting: PlannerTimeFormat | 'auto'
  timeFormat: PlannerTimeFormat
  showCalendarEvents: boolean
  showOnToday: boolean
  types: readonly PlannerBlockType[]
}

const SHORTEST_WORK_DAY = 15

const readStored = ({ getSetting }: ReturnType<typeof settingsStore.getState>) => ({
  workStart: getSetting('planner.workStart'),
  workEnd: getSetting('planner.workEnd'),
  weekStart: getSetting('planner.weekStart'),
  showWeekends: getSetting('planner.showWeekends'),
  defaultDuration: getSetting('planner.defaultDuration'),
  timeFormatSetting: getSetting('planner.timeFormat'),
  showCalendarEvents: getSetting('planner.showCalendarEvents'),
  showOnToday: getSetting('planner.showOnToday'),
  blockTypes: getSetting('planner.blockTypes'),
})

function toPlannerSettings({ blockTypes, ...stored }: ReturnType<typeof readStored>): PlannerSettings {
  return {
    ...stored,
    workEnd: Math.max(stored.workEnd, stored.workStart + SHORTEST_WORK_DAY),
    timeFormat: resolveTimeFormat(stored.timeFormatSetting),
    types: parseBlockTypes(blockTypes),
  }
}

/** The same object until one of the settings changes. */
export function usePlannerSettings(): PlannerSettings {
  const stored = settingsStore(useShallow(readStored))
  return useMemo(() => toPlannerSettings(stored), [stored])
}

type PlannerSettingKey = Extract<SettingKey, `planner.${string}`>

export const plannerSettingsWriter = {
  set<Key extends PlannerSettingKey>(key: Key, value: SettingsMap[Key]): void {
    settingsService.setSetting(key, value)
    trackEvent('dashboard_v2_planner_setting_changed', { setting: key.replace('planner.', '') })
  },
  setTypes(types: readonly PlannerBlockType[], action: 'rename' | 'recolor' | 'delete' | 'add' | 'reset'): void {
    settingsService.setSetting('planner.blockTypes', serializeBlockTypes(types))
    trackEvent('dashboard_v2_planner_types_edited', { action, count: types.length })
  },
  /** Lets the user take back that types go. What is added or changed meanwhile stays. */
  dropTypes(left: readonly PlannerBlockType[], action: 'delete' | 'reset'): void {
    const read = () => parseBlockTypes(settingsStore.getState().getSetting('planner.blockTypes'))
    const old = read()
    const known = new Set(left.map((type) => serializeBlockTypes([type])))
    const takeBack = () => {
      const newer = read().filter((type) => !known.has(serializeBlockTypes([type])))
      const types = new Map([...old, ...newer].map((type) => [type.id, type]))
      plannerSettingsWriter.setTypes([...types.values()], 'add')
    }
    plannerSettingsWriter.setTypes(left, action)
    const message = action === 'reset' ? 'The default types are back' : 'Type deleted'
    uiController.showToast(message, 'info', { label: 'Undo', onPress: takeBack })
  },
}
