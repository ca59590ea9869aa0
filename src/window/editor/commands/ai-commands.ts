import { extractActionItems, isAiConfigured, suggestTags, summarizeNote } from './ask-assistant.ts'
import { inCategory, type SlashCommand } from './slash-command.ts'
import { mainView } from './window-commands.ts'

const forAssistant = (view: ReturnType<typeof mainView>): typeof view => ({
  ...view,
  isAvailable: (request) => isAiConfigured() && view.isAvailable!(request),
})

export const AI_COMMANDS: SlashCommand[] = inCategory('ai', [
  {
    id: 'ai-ask',
    trigger: 'ask',
    title: 'Ask Brain',
    icon: '🧠',
    keywords: ['question', 'ai', 'chat', 'query'],
    description: 'Ask questions about your notes',
    priority: 10,
    ...forAssistant(mainView('chat')),
  },
  {
    id: 'ai-summarize',
    trigger: 'summarize',
    title: 'Summarize Note',
    icon: '✂',
    keywords: ['summary', 'tldr', 'condense'],
    description: 'Write a summary into this note',
    priority: 8,
    isAvailable: ({ notePath }) => isAiConfigured() && notePath !== null,
    execute: summarizeNote,
  },
  {
    id: 'ai-actionitems',
    trigger: 'actions',
    title: 'Extract Action Items',
    icon: '☑',
    keywords: ['tasks', 'todos', 'extract'],
    description: 'List the tasks that this note speaks of',
    priority: 5,
    isAvailable: isAiConfigured,
    execute: extractActionItems,
  },
  {
    id: 'ai-tags',
    trigger: 'autotag',
    title: 'Suggest Tags',
    icon: '🏷',
    keywords: ['classify', 'categorize', 'label'],
    description: 'Suggest tags that fit this note',
    isAvailable: isAiConfigured,
    execute: suggestTags,
  },
  {
    id: 'ai-related',
    trigger: 'related',
    title: 'Find Related Notes',
    icon: '🕸',
    keywords: ['similar', 'connections', 'links'],
    description: 'Notes that are about the same',
    ...forAssistant(mainView('insight')),
  },
  {
    id: 'ai-chat',
    trigger: 'chat',
    title: 'Open Ask Brain',
    icon: '💬',
    keywords: ['ai', 'conversation', 'question'],
    description: 'Open the conversation with your notes',
    ...mainView('chat'),
  },
])
