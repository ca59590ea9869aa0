/** The program's own inbox note: it is never embedded, and its rows stay when its file is gone. */
export function isAppInboxPath(path: string): boolean {
  return path === '.yorv/inbox.md' || path.endsWith('/.yorv/inbox.md')
}
