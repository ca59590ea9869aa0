import { Workflow } from 'lucide-react'
import { registerCommand } from '#core/registry/commands.ts'
import { dashboardLenses, fileViews } from '#core/registry/views.ts'
import { isBoardPath, stripLockedSuffix } from '#shared/paths/index.ts'

fileViews.add({
  id: 'brainstorm',
  hasHead: true,
  opens: (path) => isBoardPath(stripLockedSuffix(path)),
  load: () => import('./editor/brainstorm-board-editor.tsx'),
})
dashboardLenses.add({
  id: 'brainstorm',
  title: 'Brainstorm',
  icon: Workflow,
  badge: 'Beta',
  load: () => import('./list/brainstorm-lens.tsx'),
})

registerCommand({
  id: 'open-brainstorm',
  title: 'Open Brainstorm',
  description: 'Create or open your spatial thinking board',
  icon: Workflow,
  keywords: ['mind map', 'mindmap', 'board', 'ideas'],
  category: 'file',
  run: async (from) =>
    (await import('#core/new-items/index.ts')).newItemActions.openMindMap(
      from === 'palette' ? 'command_palette' : 'dashboard_tile',
    ),
})
