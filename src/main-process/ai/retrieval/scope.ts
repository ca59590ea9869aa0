export interface NormalizedScope {
  mode: 'global' | 'folder' | 'notes'
  folderScope: string | null
  notePaths: string[] | null
}

const isFilled = (value: unknown): value is string => typeof value === 'string' && value !== ''

/** Takes what a window sends, a bare folder too. What can't be read means the whole vault. */
export function normalizeAskBrainScope(scope: unknown): NormalizedScope {
  const { mode, folderPath, notePaths } =
    typeof scope === 'string' ? { mode: 'folder', folderPath: scope } : ((scope ?? {}) as Record<string, unknown>)
  if (mode === 'folder' && isFilled(folderPath)) return { mode, folderScope: folderPath, notePaths: null }
  if (mode === 'notes' && Array.isArray(notePaths))
    return { mode, folderScope: null, notePaths: [...new Set(notePaths.filter(isFilled))] }
  return { mode: 'global', folderScope: null, notePaths: null }
}
