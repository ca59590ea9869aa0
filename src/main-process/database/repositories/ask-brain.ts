import { randomUUID } from 'node:crypto'
import type { Connection } from '../types.ts'

export interface AskBrainChat {
  id: string
  title: string
  folder_scope: string | null
  created_at: number
  updated_at: number
}

export interface AskBrainChatSummary extends AskBrainChat {
  message_count: number
  /** The user's first question. */
  preview: string | null
}

export interface AskBrainMessage {
  id: number
  chat_id: string
  role: string
  content: string
  sources_json: string | null
  created_at: number
}

export function createAskBrainRepository(connection: Connection) {
  const insertChat = connection.prepare<[AskBrainChat]>(`
    INSERT INTO ask_brain_chats (id, title, folder_scope, created_at, updated_at)
    VALUES (@id, @title, @folder_scope, @created_at, @updated_at)`)
  const rename = connection.prepare<[string, number, string]>(
    'UPDATE ask_brain_chats SET title = ?, updated_at = ? WHERE id = ?',
  )
  const touch = connection.prepare<[number, string]>('UPDATE ask_brain_chats SET updated_at = ? WHERE id = ?')
  const latest = connection.prepare<[number], AskBrainChatSummary>(`
    SELECT *,
      (SELECT count(*) FROM ask_brain_messages WHERE chat_id = chats.id) AS message_count,
      (SELECT content FROM ask_brain_messages WHERE chat_id = chats.id AND role = 'user'
        ORDER BY created_at, id LIMIT 1) AS preview
    FROM ask_brain_chats AS chats ORDER BY updated_at DESC, rowid DESC LIMIT ?`)
  const find = connection.prepare<[string], AskBrainChat>('SELECT * FROM ask_brain_chats WHERE id = ?')
  const findLatest = connection.prepare<[], AskBrainChat>(
    'SELECT * FROM ask_brain_chats ORDER BY updated_at DESC, rowid DESC LIMIT 1',
  )
  const remove = connection.prepare<[string]>('DELETE FROM ask_brain_chats WHERE id = ?')
  const insertMessage = connection.prepare<[Omit<AskBrainMessage, 'id'>]>(`
    INSERT INTO ask_brain_messages (chat_id, role, content, sources_json, created_at)
    VALUES (@chat_id, @role, @content, @sources_json, @created_at)`)
  const messages = connection.prepare<[string], AskBrainMessage>(
    'SELECT * FROM ask_brain_messages WHERE chat_id = ? ORDER BY created_at, id',
  )
  const clear = connection.prepare<[string]>('DELETE FROM ask_brain_messages WHERE chat_id = ?')

  const addMessage = connection.transaction((message: Omit<AskBrainMessage, 'id'>): AskBrainMessage => {
    const { lastInsertRowid } = insertMessage.run(message)
    touch.run(message.created_at, message.chat_id)
    return { id: Number(lastInsertRowid), ...message }
  })

  return {
    createAskBrainChat(title: string, folderScope: string | null = null): AskBrainChat {
      const time = Date.now()
      const chat = { id: randomUUID(), title, folder_scope: folderScope, created_at: time, updated_at: time }
      insertChat.run(chat)
      return chat
    },
    updateAskBrainChat: (id: string, title: string): void => void rename.run(title, Date.now(), id),
    touchAskBrainChat: (id: string): void => void touch.run(Date.now(), id),
    getAskBrainChats: (limit = 10): AskBrainChatSummary[] => latest.all(limit),
    getAskBrainChat: (id: string): AskBrainChat | undefined => find.get(id),
    getLatestAskBrainChat: (): AskBrainChat | undefined => findLatest.get(),
    deleteAskBrainChat: (id: string): void => void remove.run(id),
    addAskBrainMessage: (chatId: string, role: string, content: string, sources?: unknown[] | null): AskBrainMessage =>
      addMessage({
        chat_id: chatId,
        role,
        content,
        sources_json: sources ? JSON.stringify(sources) : null,
        created_at: Date.now(),
      }),
    getAskBrainMessages: (chatId: string): AskBrainMessage[] => messages.all(chatId),
    clearAskBrainMessages: (chatId: string): void => void clear.run(chatId),
  }
}
