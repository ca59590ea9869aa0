import { Folder, Plus } from 'lucide-react'
import type { AskBrainChatEntry } from '#core/ask-brain/index.ts'
import { Button, Icon } from '#core/ui/index.ts'
import { pathBaseName } from '#shared/paths/index.ts'
import { folderDisplayName } from '../ask-scope.ts'
import { AskBrainOrb } from '../messages/orb.tsx'
import { formatChatAge } from './chat-age.ts'
import styles from './ask-brain.module.css'

interface HistoryRailProps {
  chats: readonly AskBrainChatEntry[]
  chatId: string | null
  vaultPath: string | null
  onNewChat(): void
  onOpenChat(id: string): void
}

export const AskBrainHistoryRail = ({ chats, chatId, vaultPath, onNewChat, onOpenChat }: HistoryRailProps) => (
  <nav className={styles.rail} aria-label="Chat history">
    <Button kind="plain" icon={Plus} onClick={onNewChat}>
      New chat
    </Button>
    <h2 className="caption">Recent</h2>
    <div className={styles.chats}>
      {chats.length === 0 && <p className="hint">No chats yet</p>}
      {chats.map(({ id, title, updated_at, folder_scope }) => (
        <button
          key={id}
          type="button"
          className="row"
          aria-current={id === chatId || undefined}
          onClick={() => onOpenChat(id)}
        >
          <span className={styles.title} dir="auto">
            {title || 'Untitled chat'}
          </span>
          <small>
            {formatChatAge(updated_at)}
            {folder_scope && vaultPath && (
              <>
                <Icon of={Folder} className="small" />
                <span className="cut">{pathBaseName(folderDisplayName(folder_scope, vaultPath)!)}</span>
              </>
            )}
          </small>
        </button>
      ))}
    </div>
    <footer>
      <AskBrainOrb size={11} />
      Ask your vault anything
    </footer>
  </nav>
)
