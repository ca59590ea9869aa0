import { askBrainController } from '#core/ask-brain/index.ts'
import { onWindowEvent } from '#core/registry/window-events.ts'
import { appStore } from '#core/workspace/index.ts'
import { SAVE_EVENT, type SaveRequest } from '#shared/channels/protocol.ts'
import { createConversation } from './conversation.ts'

/** The window's one conversation: an answer goes on while no view shows it. */
export const conversation = createConversation({
  brain: askBrainController,
  getChatId: () => appStore.getState().askBrainCurrentChatId,
  setChatId: (id) => appStore.getState().setAskBrainCurrentChatId(id),
})

appStore.subscribe((state, before) => {
  if (state.unlockedProtectedRoots !== before.unlockedProtectedRoots) conversation.refresh()
})

onWindowEvent('ai-reset', conversation.clear)

addEventListener(SAVE_EVENT, (event) => {
  const { path, wait } = (event as CustomEvent<SaveRequest>).detail
  if (path === undefined) wait(conversation.keepParts())
})
