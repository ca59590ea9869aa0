import { registerCommands } from '#core/registry/commands.ts'
import { fileViews } from '#core/registry/views.ts'
import { registerVaultStep } from '#core/registry/window-services.ts'
import {
  isBoardPath,
  isDrawingPath,
  isImagePath,
  isLockedFilePath,
  isMarkdownNotePath,
  isPdfPath,
  stripLockedSuffix,
} from '#shared/paths/index.ts'
import { EDITOR_COMMANDS } from './commands.ts'

const isOther = (path: string) => isDrawingPath(path) || isBoardPath(path)

fileViews.add({
  id: 'note',
  hasHead: true,
  opens: (path) =>
    !isOther(stripLockedSuffix(path)) &&
    [isMarkdownNotePath, isLockedFilePath, isImagePath, isPdfPath].some((opens) => opens(path)),
  load: () => import('./note-screen.ts'),
})

registerCommands(EDITOR_COMMANDS)

registerVaultStep(async (vaultPath) => (await import('./session/unsaved-copies.ts')).restoreTextsOfGoneNotes(vaultPath))
