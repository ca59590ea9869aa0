import { registerFileView } from '#core/registry/views.ts'
import { isMarkdownNotePath, stripLockedSuffix } from '#shared/paths/index.ts'

registerFileView({ id: 'note', opens: (path) => isMarkdownNotePath(stripLockedSuffix(path)), load: () => import('./screen/note-pane.tsx') })
