import { askBrainController } from '#core/ask-brain/index.ts'
import { UnsavedDraft } from '#core/notes/unsaved-draft.ts'
import { onWindowEvent } from '#core/registry/window-events.ts'
import { appStore } from '#core/workspace/index.ts'
import { createConversation } from './conversation.ts'

/** The window has a single conversation, so that an answer goes on while no view shows it. */
export const conversation = createConversation({
  brain: askBrainController,
  getChatId: () => appStore.getState().askBrainCurrentChatId,
  setChatId: (id) => appStore.getState().setAskBrainCurrentChatId(id),
})

const unsentQuestion = new UnsavedDraft()

/** Call this before a view shows the field. */
export async function loadQuestion(): Promise<void> {
  await unsentQuestion.load('question', { onReplaced: conversation.setDraft })
  if (!conversation.store.getState().draft) conversation.setDraft(unsentQuestion.text)
}

conversation.store.subscribe(({ draft }, before) => {
  if (draft !== before.draft) unsentQuestion.write(draft)
})

appStore.subscribe((state, before) => {
  if (state.unlockedProtectedRoots !== before.unlockedProtectedRoots) conversation.refresh()
})

onWindowEvent('ai-reset', conversation.clear)
