import { withoutCitations } from '#shared/citations.ts'
import { linkForeignEmbeds, withCodeEnded } from '#shared/markdown/index.ts'
import { forwardSlashPath } from '#shared/paths/index.ts'
import { errorText } from '#shared/result.ts'
import type { FileOperationResult } from '../note-files/file-operation-result.ts'
import { linkTo } from '../note-files/note-names.ts'
import { createUnderFreeName } from '../note-files/new-files.ts'
import type { RuntimeDatabase } from '../runtime/database.ts'
import type { FsDriver } from '../runtime/files.ts'
import { answerForNote, askBrainChatRepository, type AskBrainMessage } from './chats.ts'

const LONGEST_NAME = 50

const dateOf = (time: number) => new Date(time).toLocaleDateString()

function noteNameOf(text: string, fallback: string): string {
  const name = text
    .replace(/[<>:"/\\|?*]/g, '')
    .replace(/\s+/g, ' ')
    // The tree hides names that begin with a dot.
    .replace(/^[\s.]+/, '')
    .slice(0, LONGEST_NAME)
    // Half a character at the cut would be another name on the disk.
    .replace(/[\uD800-\uDBFF]$/, '')
    // Before ".md" a full stop would look like a slip.
    .replace(/(?<![\s.])[\s.]+$/, '')
  return name || fallback
}

/** Writes the note at the top of the vault. */
async function writeNote(fs: FsDriver, vaultPath: string, name: string, text: string): Promise<FileOperationResult> {
  const folder = forwardSlashPath(vaultPath)
  const file = { vaultPath, folder, name, isNameFromText: true, suffix: '.md', text }
  const { path } = await createUnderFreeName(fs, file, (base, count) => `${base} ${count}`)
  return { success: true, path }
}

async function linesOf(message: AskBrainMessage): Promise<string[]> {
  const { role, content, sources = [] } = message
  const said =
    role === 'user'
      ? ['## Question', '', withCodeEnded(content)]
      : ['', '## Answer', '', withCodeEnded(await linkForeignEmbeds(answerForNote(message)))]
  if (role === 'assistant' && sources.length > 0)
    said.push('', '**Sources:**', ...sources.map(({ title, path }) => `- ${path ? linkTo(path) : `[[${title}]]`}`))
  return [...said, '', '---', '']
}

/** Writes a whole conversation as a new note. */
export async function promoteAskBrainChat(
  db: RuntimeDatabase,
  fs: FsDriver,
  chatId: string,
  vaultPath: string,
): Promise<FileOperationResult> {
  try {
    const chat = await askBrainChatRepository.findChat(db, chatId)
    if (!chat) return { success: false, error: 'Chat not found' }
    const messages = await askBrainChatRepository.listMessages(db, chatId)
    if (messages.length === 0) return { success: false, error: 'No messages in chat' }
    const lines = await Promise.all(messages.map(linesOf))
    const text = [
      `# ${chat.title}`,
      '',
      `*Ask Brain conversation - ${dateOf(chat.created_at)}*`,
      '',
      '---',
      '',
      ...lines.flat(),
    ]
    return await writeNote(fs, vaultPath, noteNameOf(chat.title, 'Ask Brain Chat'), text.join('\n'))
  } catch (error) {
    console.error('[PromoteAskBrainChatService] failed:', error)
    return { success: false, error: errorText(error) }
  }
}

/** Writes one answer as a new note, named after its first line. */
export async function promoteAskBrainMessage(
  fs: FsDriver,
  answer: string,
  vaultPath: string,
): Promise<FileOperationResult> {
  try {
    // No link could name a note with the brackets of a source.
    const firstLine = withoutCitations(answer.split('\n', 1)[0]!.replace(/^#+\s*/, ''))
    const name = noteNameOf(firstLine, 'Ask Brain Response')
    const text = `# ${name}\n\n*From Ask Brain - ${dateOf(Date.now())}*\n\n---\n\n${await linkForeignEmbeds(answer)}`
    return await writeNote(fs, vaultPath, name, text)
  } catch (error) {
    console.error('[PromoteAskBrainMessageService] failed:', error)
    return { success: false, error: errorText(error) }
  }
}
