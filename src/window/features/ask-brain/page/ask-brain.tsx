import { useCallback, useEffect, useState } from 'react'
import { useStore } from 'zustand'
import { askBrainController, type AskBrainBlockedReason } from '#core/ask-brain/index.ts'
import { isNativeMobile } from '#core/platform/index.ts'
import { appStore, uiController, uiStore } from '#core/workspace/index.ts'
import type { ManagedQuotaSnapshot } from '#shared/channels/assistant.ts'
import type { AskOptions } from '../conversation.ts'
import { AskBrainMessageList } from '../messages/message-list.tsx'
import { conversation } from '../shared-conversation.ts'
import { saveAnswer, saveChat } from './chat-commands.ts'
import { ChatHeader } from './chat-header.tsx'
import { AskBrainComposer } from './composer.tsx'
import { AskBrainHistoryRail } from './history-rail.tsx'
import { ManagedAiStatusDialog, type ManagedAiStatus } from './managed-ai-status-dialog.tsx'
import { AskBrainWelcome } from './welcome.tsx'
import styles from './ask-brain.module.css'

function askOptions(): AskOptions {
  const folder = appStore.getState().askBrainFolderScope
  return {
    scoped: folder !== null,
    getScope: () => ({ scope: folder ? { mode: 'folder', folderPath: folder } : { mode: 'global' }, folder }),
    withWholeChat: true,
  }
}

const keepAnswer = (answer: string) => void saveAnswer(answer)

/** Read again after each answer, which has its price. */
function useQuota(isLoading: boolean): ManagedQuotaSnapshot | null {
  const [quota, setQuota] = useState<ManagedQuotaSnapshot | null>(null)
  useEffect(() => {
    if (isLoading) return
    askBrainController
      .getQuotaSnapshot()
      .then(setQuota, (error: unknown) => console.error('[AskBrain] quota snapshot failed:', error))
  }, [isLoading])
  return quota
}

/** A component of its own, since an arriving answer renders it again for each frame. */
function Messages({ onRegenerate }: { onRegenerate(): void }) {
  const { messages, isLoading } = useStore(conversation.store)
  return (
    <AskBrainMessageList
      messages={messages}
      loading={isLoading}
      onSaveAnswer={keepAnswer}
      onRegenerate={onRegenerate}
    />
  )
}

export default function AskBrain() {
  const chats = useStore(conversation.store, (state) => state.chats)
  const hasMessages = useStore(conversation.store, (state) => state.messages.length > 0)
  const isLoading = useStore(conversation.store, (state) => state.isLoading)
  const error = useStore(conversation.store, (state) => state.error)
  const chatId = appStore((state) => state.askBrainCurrentChatId)
  const vaultPath = appStore((state) => state.vaultPath)
  const hasRail = uiStore((state) => state.sidebarCollapsed) && !isNativeMobile()
  const [focusToken, setFocusToken] = useState(0)
  const [notice, setNotice] = useState<ManagedAiStatus | null>(null)
  const quota = useQuota(isLoading)
  useEffect(() => conversation.enter(), [])

  const showRefusal = (reason: AskBrainBlockedReason | undefined) => {
    if (reason === 'quota_exceeded' || reason === 'service_at_capacity') setNotice(reason)
  }
  const regenerate = useCallback(() => void conversation.regenerate(askOptions()).then(showRefusal), [])
  const focusComposer = () => setFocusToken((token) => token + 1)
  const startNew = () => {
    conversation.startNew()
    focusComposer()
  }
  const open = (id: string) => {
    void conversation.open(id)
    focusComposer()
  }
  async function remove(id: string) {
    try {
      await conversation.remove(id)
      focusComposer()
    } catch (error) {
      console.error('[AskBrain] Error:', error)
      uiController.showToast('Failed to delete chat', 'error')
    }
  }
  return (
    <div className={styles.page}>
      {hasRail && (
        <AskBrainHistoryRail
          chats={chats}
          chatId={chatId}
          vaultPath={vaultPath}
          onNewChat={startNew}
          onOpenChat={open}
        />
      )}
      <div className={styles.talk}>
        <ChatHeader
          chats={chats}
          chatId={chatId}
          hasMessages={hasMessages}
          hasRail={hasRail}
          quota={quota}
          onNewChat={startNew}
          onOpenChat={open}
          onSaveChat={(id) => void saveChat(id)}
          onDeleteChat={(id) => void remove(id)}
        />
        {hasMessages ? <Messages onRegenerate={regenerate} /> : <AskBrainWelcome />}
        {error && (
          <p className={`hint wrong ${styles.error}`} role="alert">
            {error}
          </p>
        )}
        <AskBrainComposer
          loading={isLoading}
          focusToken={focusToken}
          onSend={(question) => void conversation.ask(question, askOptions()).then(showRefusal)}
        />
      </div>
      {notice && <ManagedAiStatusDialog reason={notice} onClose={() => setNotice(null)} />}
    </div>
  )
}
