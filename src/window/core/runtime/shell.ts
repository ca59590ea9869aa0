import { requireAppBridge } from './bridge.ts'

/** Functions of the desktop. */
export const shell = {
  selectFolder: () => requireAppBridge().selectFolder(),
  minimize: () => requireAppBridge().windowMinimize(),
  maximize: () => requireAppBridge().windowMaximize(),
  close: () => requireAppBridge().windowClose(),
  indexNoteContent: (path: string, title: string, content: string) =>
    requireAppBridge().indexNoteContent(path, title, content),
  refreshNoteRecords: (records: { path: string }[]) => requireAppBridge().refreshNoteRecords(records),
  /** Moves to the system's trash, or deletes at once if the user has set that. */
  deleteFile: (path: string) => requireAppBridge().deleteFile(path),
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
