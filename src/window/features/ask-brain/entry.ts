import { Brain } from 'lucide-react'
import { registerCommand } from '#core/registry/commands.ts'
import { mainViews, rightBarPanels } from '#core/registry/views.ts'
import { appStore, navigationController, uiController } from '#core/workspace/index.ts'

const loadQuestion = async () => (await import('./shared-conversation.ts')).loadQuestion()

mainViews.add({
  id: 'chat',
  title: 'Ask Brain',
  async load() {
    await loadQuestion()
    return import('./page/ask-brain.tsx')
  },
})
rightBarPanels.add({
  id: 'ask',
  async load() {
    await loadQuestion()
    return import('./ask-panel.tsx')
  },
})

registerCommand({
  id: 'view-chat',
  title: 'Ask Brain',
  description: 'Chat with your knowledge base',
  icon: Brain,
  category: 'view',
  shortcut: 'shortcuts.askBrain',
  menu: {
    label: 'Ask Brain',
    pulse: 'ask-brain',
    tourTarget: 'ask-brain',
    useIsActive: () => appStore((state) => state.currentView === 'chat'),
  },
  run(from) {
    const opens = from === 'palette' || appStore.getState().currentView !== 'chat'
    if (from === 'menu') uiController.floatingMenuAction('ask_brain', { opened: opens })
    navigationController.setCurrentView(opens ? 'chat' : 'files')
  },
})
