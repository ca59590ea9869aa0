import { requireAppBridge, type ResizeEdge } from './bridge.ts'

/** What the desktop does for the window. */
export const shell = {
  selectFolder: () => requireAppBridge().selectFolder(),
  minimize: () => requireAppBridge().windowMinimize(),
  maximize: () => requireAppBridge().windowMaximize(),
  close: () => requireAppBridge().windowClose(),
  /** The window follows the pointer until its button is let go. */
  startMove: () => requireAppBridge().windowStartMove?.(),
  startResize: (edge: ResizeEdge) => requireAppBridge().windowStartResize?.(edge),
  canMove: () => Boolean(requireAppBridge().windowStartMove),
  openExternal: (url: string) => requireAppBridge().openExternal(url),
  showInFolder: (path: string) => requireAppBridge().showInFinder(path),
  copyText: (text: string) => requireAppBridge().clipboardWriteText(text),
  loadSettings: () => requireAppBridge().loadSettings(),
  saveSettings: (settings: Record<string, unknown>) => requireAppBridge().saveSettings(settings),
  onSettingsSynced: (listener: () => void) => requireAppBridge().onSettingsSynced(listener),
  onOpenNote: (listener: (path: string) => void) => requireAppBridge().onOpenNoteRequest(listener),
  onOpenFiles: (listener: (paths: string[]) => void) => requireAppBridge().onOpenMarkdownFiles(listener),
  readyForFiles: () => requireAppBridge().markMarkdownFileOpenReady(),
}
