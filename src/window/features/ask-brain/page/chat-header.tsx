import { ArrowLeft, Ellipsis, FileText, History, PanelLeft, Plus, Trash2 } from 'lucide-react'
import type { AskBrainChatEntry } from '#core/ask-brain/index.ts'
import { isNativeMobile } from '#core/platform/index.ts'
import { IconButton, showMenu, type MenuEntry } from '#core/ui/index.ts'
import { navigationController, uiController } from '#core/workspace/index.ts'
import type { ManagedQuotaSnapshot } from '#shared/channels/assistant.ts'
import { AskBrainOrb } from '../messages/orb.tsx'
import { AskBrainBudgetPill } from './budget-pill.tsx'
import { AskBrainFolderScopePicker } from './folder-scope-picker.tsx'
import styles from './ask-brain.module.css'

/** Phones have no room for the list of chats. */
const PIN_ENTRIES: MenuEntry[] = [
  'line',
  {
    label: 'Pin history rail',
    tip: 'Collapses Structure so the history rail stays visible alongside Brain',
    icon: PanelLeft,
    run: uiController.toggleSidebar,
  },
]

interface ChatHeaderProps {
  chats: readonly AskBrainChatEntry[]
  chatId: string | null
  hasMessages: boolean
  /** Whether a list of chats is visible, which replaces the menu. */
  hasRail: boolean
  quota: ManagedQuotaSnapshot | null
  onNewChat(): void
  onOpenChat(id: string): void
  onSaveChat(id: string): void
  onDeleteChat(id: string): void
}

export function ChatHeader(props: ChatHeaderProps) {
  const { chats, chatId, hasMessages, hasRail, quota, onNewChat, onOpenChat, onSaveChat, onDeleteChat } = props
  const title = chats.find(({ id }) => id === chatId)?.title

  const historyEntries = (): MenuEntry[] => [
    { label: 'New chat', icon: Plus, run: onNewChat },
    { caption: 'Recent' },
    ...(chats.length === 0 ? [{ label: 'No chats yet', disabled: true }] : []),
    ...chats.map(({ id, title }) => ({
      label: title || 'Untitled chat',
      tip: title || 'Untitled chat',
      checked: id === chatId,
      radio: true,
      run: () => onOpenChat(id),
    })),
    ...(isNativeMobile() ? [] : PIN_ENTRIES),
  ]
  const moreEntries = (id: string): MenuEntry[] => [
    { label: 'Save chat as note', icon: FileText, disabled: !hasMessages, run: () => onSaveChat(id) },
    { label: 'Delete chat', icon: Trash2, danger: true, run: () => onDeleteChat(id) },
  ]
  return (
    <header className={styles.header}>
      <IconButton icon={ArrowLeft} label="Back" turns onClick={navigationController.returnToPrevious} />
      {!hasRail && (
        <IconButton
          icon={History}
          label={chats.length ? `Chat history (${chats.length})` : 'Chat history'}
          aria-haspopup="menu"
          onClick={(event) => void showMenu(historyEntries(), event.currentTarget)}
        />
      )}
      <h1>
        <AskBrainOrb size={20} />
        Brain
        {title && (
          <>
            <span>·</span>
            <span className="cut">{title}</span>
          </>
        )}
      </h1>
      <div className={styles.tools}>
        <AskBrainBudgetPill snapshot={quota} />
        <AskBrainFolderScopePicker />
        <IconButton
          icon={Ellipsis}
          label="More options"
          aria-haspopup="menu"
          disabled={!chatId}
          onClick={(event) => chatId && void showMenu(moreEntries(chatId), event.currentTarget)}
        />
      </div>
    </header>
  )
}
