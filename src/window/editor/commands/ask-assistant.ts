import type { AssistantRefusal, NoteSummary } from '#shared/channels/assistant.ts'
import type { AppBridge } from '#shared/channels/index.ts'
import { describeRefusal } from '#core/note-intelligence/index.ts'
import { endableRequestId } from '#core/runtime/endable-request.ts'
import { requireAppBridge } from '#core/runtime/index.ts'
import { settingsStore } from '#core/settings/index.ts'
import { trackEvent } from '#core/telemetry/index.ts'
import { appStore, uiController } from '#core/workspace/index.ts'
import { linkForeignEmbeds, toOneLine } from '#shared/markdown/index.ts'
import { getDocText } from '../dialect/index.ts'
import { awaitText } from '../extensions/awaited-text.ts'
import type { SlashCommandContext } from './slash-command.ts'

const getSetting = settingsStore.getState().getSetting

/** Models sometimes write a "#" before a tag, or a tag of several words. */
const writeTag = (tag: string) => `#${tag.trim().replace(/^#+/, '').replaceAll(/\s+/g, '-')}`

/** Whether an AI provider is set up. The window knows that a key exists, but not the key. */
export function isAiConfigured(): boolean {
  const provider = getSetting('ai.provider')
  if (getSetting('ai.useManagedAI') || provider === 'ollama') return true
  const holder = provider === 'openai' || provider === 'anthropic' ? provider : 'gemini'
  return Boolean(getSetting(`ai.${holder}.apiKey`))
}

const trackCommandInvoked = (command: string, { source = 'slash' }: SlashCommandContext) =>
  trackEvent('command_invoked', { command, source })

interface Question<Answer> {
  /** The text that the note shows until the answer comes. */
  label: string
  ask(bridge: AppBridge, notePath: string, text: string, requestId: string): Promise<Answer>
  /** Returns the text for the note. An empty text changes nothing. */
  write(answer: Answer): string
  /** The command's name in the log. */
  name: string
}

const NO_ANSWER = 'No answer came, and your note is as it was. Check that it has some text, and Settings > AI.'

/**
 * Asks the assistant and writes the answer into the note. If none comes, the note stays as it was, and a message says
 * what the user can do.
 */
async function answerInNote<Answer extends AssistantRefusal>(
  { view, from, pos: to, notePath }: SlashCommandContext,
  { label, ask, write, name }: Question<Answer>,
): Promise<boolean> {
  const ended = new AbortController()
  const onTakenBack = () => ended.abort()
  const finish = awaitText(view, { from, to, label, onTakenBack })
  // The note's text no longer contains the typed command.
  const text = getDocText(view.state.doc)
  let written = ''
  let problem = NO_ANSWER
  try {
    const bridge = requireAppBridge()
    const answer = await ask(bridge, notePath ?? '', text, endableRequestId(ended.signal, bridge.endAIRequest))
    if (answer.error) problem = describeRefusal(answer, {}, NO_ANSWER)
    else written = await linkForeignEmbeds(write(answer), text)
  } catch (error) {
    console.error(`[AI] ${name} failed:`, error)
  }
  if (ended.signal.aborted) return true
  if (!written) uiController.showToast(problem, 'error')
  try {
    await finish(written)
  } catch (error) {
    console.error(`[AI] ${name} could not change the note:`, error)
    uiController.showToast('An answer came, but its note could not be changed', 'error')
  }
  return true
}

const summarize: Question<NoteSummary>['ask'] = (bridge, notePath, text, requestId) =>
  bridge.summarizeNote(notePath, text, true, requestId)

export function summarizeNote(context: SlashCommandContext): Promise<boolean> {
  trackCommandInvoked('summarize', context)
  const { text: line, from: lineStart } = context.view.state.doc.lineAt(context.from)
  // A quote has to begin on a line of its own.
  const start = line.slice(0, context.from - lineStart).trim() && '\n\n'
  return answerInNote(context, {
    name: 'Summarize',
    label: 'Generating summary...',
    ask(bridge, notePath, text, requestId) {
      const provider = getSetting('ai.useManagedAI') ? 'managed' : getSetting('ai.provider') || 'gemini'
      trackEvent('ai_summarize_triggered', { source: 'slash', provider, note_length: text.length })
      return summarize(bridge, notePath, text, requestId)
    },
    write: ({ summary }) => (summary ? `${start}> **Summary**\n> ${summary.replaceAll('\n', '\n> ')}\n\n` : ''),
  })
}

export function extractActionItems(context: SlashCommandContext): Promise<boolean> {
  trackCommandInvoked('actions', context)
  return answerInNote(context, {
    name: 'Extract actions',
    label: 'Extracting...',
    ask: summarize,
    write({ actionItems }) {
      const items = actionItems.map((item) => `- [ ] ${toOneLine(item)}`)
      return `\n\n## Action Items\n${items.join('\n') || '- No action items found'}\n`
    },
  })
}

export function suggestTags(context: SlashCommandContext): Promise<boolean> {
  trackCommandInvoked('autotag', context)
  const vaultTags = appStore.getState().tags.map(({ name }) => name)
  return answerInNote(context, {
    name: 'Suggest tags',
    label: 'Analyzing for tags...',
    ask: (bridge, notePath, text, requestId) => bridge.refineTags(notePath, text, [], vaultTags, requestId),
    write({ confirmed, additions }) {
      const tags = [...confirmed, ...additions].map(writeTag)
      return tags.length ? `\n\nSuggested tags: ${tags.join(' ')}\n` : ''
    },
  })
}
