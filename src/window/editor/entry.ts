import { registerCommands } from '#core/registry/commands.ts'
import { fileViews } from '#core/registry/views.ts'
import {
  isBoardPath,
  isDrawingPath,
  isLockedFilePath,
  isMarkdownNotePath,
  stripLockedSuffix,
} from '#shared/paths/index.ts'
import { EDITOR_COMMANDS } from './commands.ts'
import { isImagePath, isPdfPath } from './screen/file-kinds.ts'

const isOther = (path: string) => isDrawingPath(path) || isBoardPath(path)

fileViews.add({
  id: 'note',
  hasHead: true,
  opens: (path) =>
    !isOther(stripLockedSuffix(path)) &&
    [isMarkdownNotePath, isLockedFilePath, isImagePath, isPdfPath].some((opens) => opens(path)),
  load: () => import('./screen/editor.tsx'),
})

registerCommands(EDITOR_COMMANDS)
