import { useEffect } from 'react'
import { allCommands, commandForShortcut, runCommand } from '#core/registry/commands.ts'
import { registerFeatureService } from '#core/registry/feature-services.ts'
import { onWindowEvent } from '#core/registry/window-events.ts'
import type { ShortcutId } from '#shared/settings/index.ts'
import { followMainProcess } from './main-process-events.ts'
import { keepTextUnselected, pressKeys, shortcutAction } from './press-keys.ts'

function followWindowEvents(): () => void {
  const removers = allCommands().flatMap(({ id, event }) =>
    event ? [onWindowEvent(event, () => void runCommand(id, 'event'))] : [],
  )
  return () => removers.forEach((remove) => remove())
}

const shortcutsFor = (event: KeyboardEvent) => (id: ShortcutId) => {
  const command = commandForShortcut(id)
  if (!command) return
  return (leave?: () => void) => {
    if (event.repeat && !command.repeats) return
    if (!command.leadsBack) leave?.()
    command.run('shortcut')
  }
}

registerFeatureService('shortcuts', { actionFor: (event) => shortcutAction(event, shortcutsFor(event)) })

/** Listens to the window's shortcuts, but only while the workspace is shown. */
export function useGlobalShortcuts(isWorkspace: boolean): void {
  useEffect(() => {
    if (!isWorkspace) return
    const press = (event: KeyboardEvent) => pressKeys(event, shortcutsFor(event))
    addEventListener('keydown', press)
    addEventListener('keydown', keepTextUnselected, true)
    return () => {
      removeEventListener('keydown', press)
      removeEventListener('keydown', keepTextUnselected, true)
    }
  }, [isWorkspace])
}

export function useAppWindowEvents(): void {
  useEffect(followWindowEvents, [])
  useEffect(followMainProcess, [])
}
