import { analyticsBootstrap } from '#core/telemetry/index.ts'
import { dailyNotesController } from '#core/daily-notes/index.ts'
import { notesController } from '#core/notes/index.ts'
import { shellController } from '#core/platform/index.ts'
import { uiController, uiStore } from '#core/workspace/index.ts'
import { throttledReload } from '#core/lib/index.ts'
import { openTaskSource, tasksController } from '#core/tasks/index.ts'
import { closeActiveTab, newNote, openDailyNote } from '../actions.ts'
import { runCommand } from '#core/registry/commands.ts'
import { findAppBridge } from '#core/runtime/index.ts'
import { openOverlay } from '#core/registry/overlays.ts'
import { followTabMenu } from '../router/tab-menu-commands.ts'

type Subscription = () => (() => void) | undefined

async function showTask(id: string) {
  const task = await tasksController.find(id)
  if (task) openTaskSource(task)
}

async function startFocusMode() {
  uiController.setZenMode(true)
  await openDailyNote()
  uiController.gsdModeActivated()
}

const followTasks: Subscription = () => {
  const load = () =>
    tasksController.keepUp().catch((error: unknown) => console.error('[App] Tasks load failed:', error))
  const reload = throttledReload(load, { pause: 100, every: 1000 })
  const remove = tasksController.onActionItemsChanged(reload.request)
  // Waits until the first frames are drawn.
  const first = requestIdleCallback(() => void load(), { timeout: 1000 })
  return () => {
    cancelIdleCallback(first)
    reload.cancel()
    remove()
  }
}

/** Handles requests of the main process, which come from its menus, the tray, global shortcuts and other windows. */
const MAIN_PROCESS_EVENTS: readonly Subscription[] = [
  () =>
    analyticsBootstrap.onNativeAITelemetry(({ eventName, properties }) =>
      analyticsBootstrap.track(eventName, properties),
    ),
  // The window has left full screen already, so only zen mode has to end.
  () => shellController.onFullScreenChanged((isFull) => !isFull && uiStore.getState().setZenMode(false)),
  () => shellController.onOpenSettings(() => openOverlay('settings')),
  () => shellController.onContextMenuCommand((command, path) => command === 'new-note' && !path && newNote()),
  followTabMenu,
  () => shellController.onTriggerCloseActiveTab(closeActiveTab),
  () => shellController.onTriggerGSDMode(() => void startFocusMode()),
  () => dailyNotesController.onOpenDailyNoteFromTray(() => void openDailyNote()),
  () => notesController.onOpenNoteRequest((path) => notesController.open(path, 'read')),
  tasksController.followTaskEvents,
  () => tasksController.onNotificationNavigateToTask((id) => void showTask(id)),
  () => findAppBridge()?.onNotificationShowDigest?.(() => runCommand('view-digest', 'event')),
  followTasks,
]

export function followMainProcess(): () => void {
  const removers = MAIN_PROCESS_EVENTS.map((subscribe) => subscribe())
  return () => removers.forEach((remove) => remove?.())
}
