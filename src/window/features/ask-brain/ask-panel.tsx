import { ArrowUp, MessageCircle } from 'lucide-react'
import { useCallback, useEffect, useRef, useState } from 'react'
import { useStore } from 'zustand'
import { askBrainController, type AskBrainScope } from '#core/ask-brain/index.ts'
import { notesController } from '#core/notes/index.ts'
import { sendWindowEvent } from '#core/registry/window-events.ts'
import { openEditorRegistry } from '#core/note-files/index.ts'
import { displayName } from '#core/note-files/note-titles.ts'
import { appStore, findNote, navigationController, useNoteAt } from '#core/workspace/index.ts'
import { Button, EmptyState, Icon, Spinner, TextField } from '#core/ui/index.ts'
import { RightBarSectionLabel } from '#core/ui/parts/right-bar-parts.tsx'
import { folderDisplayName, parentFolderOf, resolveWikiLinkPaths, type AskScopeChoice } from './ask-scope.ts'
import type { AskedScope } from './conversation.ts'
import { AskBrainMessageList } from './messages/message-list.tsx'
import { ScopeControl } from './scope-control.tsx'
import { conversation } from './shared-conversation.ts'
import { useHasAssistant } from './use-has-assistant.ts'
import './ask.css'

/** Returns the note and the notes to which it links. */
async function notesAround(path: string): Promise<AskBrainScope> {
  // Saves the note first, so that the answer includes its last words. If this fails, the editor reports it.
  await openEditorRegistry.flush(path).catch(() => {})
  const { notes } = appStore.getState()
  const text = findNote(notes, path)?.content || (await notesController.read(path)) || ''
  return { mode: 'notes', notePaths: [path, ...resolveWikiLinkPaths(text, notes).filter((linked) => linked !== path)] }
}

async function scopeOf(choice: AskScopeChoice, path: string | null, folder: string | null): Promise<AskedScope> {
  if (choice === 'note' && path) return { scope: await notesAround(path), folder: null }
  if (choice === 'folder' && folder) return { scope: { mode: 'folder', folderPath: folder }, folder }
  return { scope: { mode: 'global' }, folder: null }
}

function NothingSaid() {
  const isReady = useHasAssistant()
  return (
    <EmptyState icon={MessageCircle} title="Ask your notes">
      {isReady
        ? 'The answer comes with the notes that it was made from.'
        : 'Answers come from an AI provider of your choice. Until you set one up, nothing leaves this computer.'}
      {!isReady && <Button onClick={() => sendWindowEvent('open-ai-settings')}>Set up AI</Button>}
    </EmptyState>
  )
}

const firstChoice = (path: string | null, folderScope: string | null): AskScopeChoice =>
  path ? 'note' : folderScope ? 'folder' : 'global'

/** Shows the whole conversation in the main area. */
const openChat = () => navigationController.setCurrentView('chat')

export default function RightBarAsk({ path }: { path: string | null }) {
  const note = useNoteAt(path)
  const notePath = note?.path ?? null
  const vaultPath = appStore((state) => state.vaultPath)
  const folderScope = appStore((state) => state.askBrainFolderScope)
  const { messages, isLoading, error, draft } = useStore(conversation.store)
  const [choice, setChoice] = useState(() => firstChoice(notePath, folderScope))
  const field = useRef<HTMLInputElement>(null)

  const folder = notePath ? parentFolderOf(notePath) : folderScope
  const folderName = folderDisplayName(folder, vaultPath)
  if (choice === 'note' && !notePath) setChoice(firstChoice(null, folderScope))

  useEffect(() => conversation.enter(), [])

  function choose(next: AskScopeChoice) {
    if ((next === 'note' && !notePath) || (next === 'folder' && !folder)) return
    setChoice(next)
    conversation.clearError()
    if (next === 'global') askBrainController.scopeCleared()
    else askBrainController.scopeSet()
  }
  const options = useCallback(
    () => ({ scoped: choice !== 'global', getScope: () => scopeOf(choice, notePath, folder) }),
    [choice, notePath, folder],
  )
  const regenerate = useCallback(() => void conversation.regenerate(options()), [options])
  function ask() {
    if (!draft.trim() || isLoading) return
    conversation.setDraft('')
    void conversation.ask(draft, options())
  }
  return (
    <div className="ask-panel">
      <RightBarSectionLabel>Chatting With</RightBarSectionLabel>
      <div className="with">
        <ScopeControl
          choice={choice}
          noteName={note ? displayName(note.path) : null}
          folderName={folderName}
          onChoose={choose}
        />
        <Button
          kind="plain"
          aria-label="Start a new Ask Brain chat"
          data-tip="Start a new chat"
          onClick={() => {
            conversation.startNew()
            conversation.setDraft('')
            field.current?.focus()
          }}
        >
          New
        </Button>
        <Button kind="plain" onClick={openChat}>
          Open
        </Button>
      </div>
      {messages.length > 0 ? (
        <AskBrainMessageList messages={messages} loading={isLoading} followsText onRegenerate={regenerate} />
      ) : (
        <div className="nothing-said">
          <NothingSaid />
        </div>
      )}
      {error && (
        <p className="hint wrong" role="alert">
          {error}
        </p>
      )}
      <form
        onSubmit={(event) => {
          event.preventDefault()
          ask()
        }}
      >
        <TextField
          ref={field}
          label="Question"
          placeholder="Ask a follow-up..."
          value={draft}
          dir={draft ? 'auto' : undefined}
          onChange={conversation.setDraft}
        />
        <button
          type="submit"
          className="icon-button send"
          aria-label="Send Ask Brain message"
          disabled={isLoading || !draft.trim()}
        >
          {isLoading ? <Spinner /> : <Icon of={ArrowUp} />}
        </button>
      </form>
    </div>
  )
}
