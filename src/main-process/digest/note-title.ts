import { pathBaseName } from '#shared/paths/index.ts'

export const noteTitle = (path: string) => pathBaseName(path).replace(/\.(?:md|markdown)$/i, '')
