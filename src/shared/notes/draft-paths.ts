/** The path under which the text of a field is kept that belongs to no note yet. No file has this path. */
export const draftPath = (vaultPath: string, name: string): string => `${vaultPath}/.yorv/unsaved-${name}`

/** Names the field for a template's text. A new template has no path. */
export const templateDraft = (path = ''): string => `template:${path}`
