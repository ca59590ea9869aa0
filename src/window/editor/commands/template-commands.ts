import { openEmptyMarks } from '#shared/markdown/index.ts'
import { insertTemplateAtCursor } from '../templates/index.ts'
import { DAILY, DECISION, MEETING, ONE_ON_ONE, PROJECT, RETRO, REVIEW, STANDUP } from './note-skeletons.ts'
import { placeOfBlock } from './insert-blocks.ts'
import { hasNote, inCategory, type SlashCommand, type SlashCommandContext } from './slash-command.ts'
import { windowCommand } from './window-commands.ts'

const insertTemplate = windowCommand('insert-template', 'event')

function insertSkeleton(context: SlashCommandContext, skeleton: string): Promise<boolean> {
  const { from, above } = placeOfBlock(context)
  return insertTemplateAtCursor({ ...context, from }, above + openEmptyMarks(skeleton))
}

export const TEMPLATE_COMMANDS: SlashCommand[] = inCategory('template', [
  {
    id: 'template-meeting',
    trigger: 'meeting',
    title: 'Meeting Notes',
    icon: '📋',
    keywords: ['template', 'notes', 'agenda'],
    description: 'Meeting notes template',
    priority: 8,
    execute: (context) => insertSkeleton(context, MEETING),
  },
  {
    id: 'template-daily',
    trigger: 'daily',
    title: 'Daily Note',
    icon: '📆',
    keywords: ['template', 'journal', 'day'],
    description: 'Daily note template',
    priority: 7,
    execute: (context) => insertSkeleton(context, DAILY),
  },
  {
    id: 'template-project',
    trigger: 'project',
    title: 'Project Brief',
    icon: '📁',
    keywords: ['template', 'plan', 'planning'],
    description: 'Project planning template',
    priority: 6,
    execute: (context) => insertSkeleton(context, PROJECT),
  },
  {
    id: 'template-decision',
    trigger: 'decision',
    title: 'Decision Log',
    icon: '⚖',
    keywords: ['template', 'choice', 'pros', 'cons'],
    description: 'Decision making template',
    execute: (context) => insertSkeleton(context, DECISION),
  },
  {
    id: 'template-review',
    trigger: 'review',
    title: 'Weekly Review',
    icon: '🔍',
    keywords: ['template', 'weekly', 'retrospective'],
    description: 'Weekly review template',
    execute: (context) => insertSkeleton(context, REVIEW),
  },
  {
    id: 'template-standup',
    trigger: 'standup',
    title: 'Standup Update',
    icon: '🧍',
    keywords: ['template', 'scrum', 'daily'],
    description: 'Daily standup template',
    execute: (context) => insertSkeleton(context, STANDUP),
  },
  {
    id: 'template-retro',
    trigger: 'retro',
    title: 'Retrospective',
    icon: '🔄',
    keywords: ['template', 'sprint', 'agile'],
    description: 'Sprint retrospective template',
    execute: (context) => insertSkeleton(context, RETRO),
  },
  {
    id: 'template-1on1',
    trigger: '1on1',
    title: '1-on-1 Meeting',
    icon: '👥',
    keywords: ['template', 'meeting', 'one on one'],
    description: '1-on-1 meeting template',
    execute: (context) => insertSkeleton(context, ONE_ON_ONE),
  },
  {
    id: 'template-insert',
    trigger: 'insert-template',
    title: 'Insert Template into Note',
    icon: '📄',
    keywords: ['template', 'insert', 'apply'],
    description: 'Pick a template and insert it at the cursor',
    priority: 9,
    ...insertTemplate,
    isAvailable: (request) => hasNote(request) && insertTemplate.isAvailable!(request),
  },
])
