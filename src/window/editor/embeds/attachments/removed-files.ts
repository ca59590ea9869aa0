const REMOVED = 'yorv-file-removed'
const EMBEDS = '.cm-attachment-container'

/** The hidden files of notes are not in the tree, so nobody else tells that one is gone. */
export function tellFileRemoved(path: string): void {
  for (const embed of document.querySelectorAll(EMBEDS)) embed.dispatchEvent(new CustomEvent(REMOVED, { detail: path }))
}

export function onFileRemoved(embed: HTMLElement, path: string, tell: () => void): void {
  embed.addEventListener(REMOVED, ({ detail }: CustomEventInit<string>) => detail === path && tell())
}
