import { appStore, uiStore } from '#core/workspace/index.ts'
import StandaloneKanban from './standalone-kanban.tsx'

/** The board page as the workspace shows it, with the window's message. */
export default function OpenBoard({ path }: { path: string }) {
  if (!appStore.getState().activeKanbanBoardPath) appStore.setState({ activeKanbanBoardPath: path })
  const message = uiStore((state) => state.toast?.message)
  return (
    <div style={{ display: 'flex', height: '100vh' }}>
      <StandaloneKanban />
      <button onClick={() => appStore.setState({ activeKanbanBoardPath: path })}>Open the board</button>
      <output>{message}</output>
    </div>
  )
}
