import { appStore, uiStore } from '#core/workspace/index.ts'
import { loadUnsavedFields } from '#core/notes/unsaved-fields.ts'
import StandaloneKanban from './standalone-kanban.tsx'

void loadUnsavedFields()

/** The board page as the workspace shows it, with the window's message. */
export default function OpenBoard({ path }: { path: string }) {
  if (!appStore.getState().activeKanbanBoardPath) appStore.setState({ activeKanbanBoardPath: path })
  const toast = uiStore((state) => state.toast)
  return (
    <div style={{ display: 'flex', height: '100vh' }}>
      <StandaloneKanban />
      <button onClick={() => appStore.setState({ activeKanbanBoardPath: path })}>Open the board</button>
      <output>{toast?.message}</output>
      {toast?.action && <button onClick={toast.action.onPress}>{toast.action.label}</button>}
    </div>
  )
}
