import { FileText } from 'lucide-react'
import { useMemo, type MouseEvent } from 'react'
import { askBrainController, renderAskBrainAnswer, type AskBrainSource } from '#core/ask-brain/index.ts'
import { notesController } from '#core/notes/index.ts'
import { shellController } from '#core/platform/index.ts'
import { sendWindowEvent } from '#core/registry/window-events.ts'
import { Button, Icon, Spinner } from '#core/ui/index.ts'
import type { RightBarAskMessage } from './conversation.ts'

function openSource({ path }: AskBrainSource) {
  askBrainController.resultClicked()
  if (path) notesController.open(path, true, 'ask_brain')
}

/** The page itself goes nowhere. */
function followLink(event: MouseEvent) {
  const link = (event.target as Element).closest('a')
  if (!link) return
  event.preventDefault()
  void shellController.openExternal(link.href)
}

export function AskMessageBubble({ message }: { message: RightBarAskMessage }) {
  const { role, content, sources = [], streaming, setupAction, error } = message
  const html = useMemo(() => (role === 'assistant' ? renderAskBrainAnswer(content) : ''), [role, content])
  if (role === 'user')
    return (
      <div className="ask-bubble asked" dir="auto">
        {content}
      </div>
    )
  return (
    <div className={`ask-bubble answered ${error ? 'failed' : ''}`}>
      {streaming && !content && <Spinner />}
      <div
        className={streaming && content ? 'streaming' : ''}
        dir="auto"
        onClick={followLink}
        dangerouslySetInnerHTML={{ __html: html }}
      />
      {setupAction === 'ai_settings' && <Button onClick={() => sendWindowEvent('open-ai-settings')}>Set up AI</Button>}
      {sources.length > 0 && (
        <div className="sources">
          {sources.map((source, index) => (
            <button key={index} type="button" className="row" onClick={() => openSource(source)}>
              {source.sourceId ? <span className="badge">{source.sourceId}</span> : <Icon of={FileText} />}
              <span className="cut">{source.title}</span>
            </button>
          ))}
        </div>
      )}
    </div>
  )
}
