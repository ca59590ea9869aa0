type Nothing = undefined

/**
 * Events between parts of one window that don't import each other, with their payloads. A feature declares its own in
 * its folder, by `declare module '#core/registry/window-events.ts' { interface WindowEvents { ... } }`.
 */
export interface WindowEvents {
  // These run a command of the shell.
  'yorv:open-search': Nothing
  'yorv:open-daily-note': Nothing
  'yorv:new-note': Nothing
  'open-sync-settings': Nothing
  'open-account-settings': Nothing
  'open-ai-settings': Nothing
  'open-inbox-settings': Nothing
  'open-integrations-settings': Nothing
  /** Asks for the password. */
  'yorv:open-protected-item': { path: string }
  /** The calendar was connected or disconnected. */
  'calendar-changed': Nothing
  /** The settings of AI and all chats are gone. */
  'ai-reset': Nothing
  // Handled by the sidebar, the floating menu, the toolbox and the editors.
  'yorv:open-vault-search': Nothing
  'toggle-yorv-menu': Nothing
  'yorv:open-toolbox': Nothing
  'yorv:start-pomodoro': { label?: string }
  'yorv:extract-selection-to-new-note': { source: 'shortcut' | 'palette' | 'selection_toolbar' }
}

export type WindowEventName = keyof WindowEvents
type Detail<Name extends WindowEventName> = WindowEvents[Name] extends Nothing ? [] : [detail: WindowEvents[Name]]

export function sendWindowEvent<Name extends WindowEventName>(name: Name, ...[detail]: Detail<Name>): void {
  window.dispatchEvent(new CustomEvent(name, { detail }))
}

/** Returns the function that unsubscribes. Any script can send events, so the handler must validate the payload. */
export function onWindowEvent<Name extends WindowEventName>(
  name: Name,
  run: (detail: WindowEvents[Name]) => void,
): () => void {
  const take = (event: Event) => run((event as CustomEvent<WindowEvents[Name]>).detail)
  window.addEventListener(name, take)
  return () => window.removeEventListener(name, take)
}
