import { pathBaseName, withoutNoteSuffix } from '#shared/paths/index.ts'

export const noteTitle = (path: string) => withoutNoteSuffix(pathBaseName(path))
