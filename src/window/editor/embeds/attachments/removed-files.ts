const REMOVED = 'yorv-file-removed'
const EMBEDS = '.cm-attachment-container'

/**
 * Reports a deleted file to the embeds that show it. Attachments are hidden files, so the file tree doesn't report
 * them.
 */
export function tellFileRemoved(path: string): void {
  for (const embed of document.querySelectorAll(EMBEDS)) embed.dispatchEvent(new CustomEvent(REMOVED, { detail: path }))
}

export function onFileRemoved(embed: HTMLElement, path: string, tell: () => void): void {
  embed.addEventListener(REMOVED, ({ detail }: CustomEventInit<string>) => detail === path && tell())
}
