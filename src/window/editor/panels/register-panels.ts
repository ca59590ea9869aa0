import { Link, List } from 'lucide-react'
import { isNativeMobile } from '#core/platform/index.ts'
import { editorPanelsController, editorPanelsStore } from '#core/workspace/index.ts'
import { noteParts } from '../screen/note-parts.ts'
import { BacklinksPanel } from './backlinks-panel.tsx'
import { backlinksService } from './backlinks-service.ts'
import { OutlinePanel } from './outline-panel.tsx'

noteParts.beside.add({
  id: 'outline',
  label: 'Outline',
  icon: List,
  useIsOpen: () => editorPanelsStore((state) => state.outlinePanel.isOpen),
  toggle: editorPanelsController.toggleOutline,
  View: OutlinePanel,
})
noteParts.beside.add({
  id: 'backlinks',
  label: 'Backlinks',
  icon: Link,
  useIsOpen: () => editorPanelsStore((state) => state.backlinksPanel.isOpen),
  toggle: editorPanelsController.toggleBacklinks,
  View: BacklinksPanel,
})

if (!isNativeMobile()) noteParts.overText.add({ id: 'selection-ai', load: () => import('./selection-ai-panel.tsx') })

// Two panes take turns in showing the panels, which opens none.
editorPanelsStore.subscribe(({ outlinePanel, backlinksPanel }, before) => {
  if (outlinePanel.isOpen && !before.outlinePanel.isOpen) editorPanelsController.outlineOpened()
  if (backlinksPanel.isOpen && !before.backlinksPanel.isOpen) backlinksService.panelOpened()
})
