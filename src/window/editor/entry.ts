import { registerFileView } from '#core/registry/views.ts'
import { isMarkdownNotePath } from '#shared/paths/index.ts'

registerFileView({ id: 'note', opens: isMarkdownNotePath, load: () => import('./screen/note-pane.tsx') })
