/** Text of a field that no note holds yet is kept under a path where there is no file. */
export const draftPath = (vaultPath: string, name: string): string => `${vaultPath}/.yorv/unsaved-${name}`

/** The field for a template's text, which is a note's. A new one has no path. */
export const templateDraft = (path = ''): string => `template:${path}`
