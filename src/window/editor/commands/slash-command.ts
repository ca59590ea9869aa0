import type { EditorView } from '@codemirror/view'

/** The sections of the menu, in their order. */
export const SLASH_CATEGORY_TITLES = {
  formatting: 'Basic blocks',
  time: 'Date & Time',
  linking: 'Links & Media',
  template: 'Templates',
  ai: 'AI',
  navigation: 'Navigate',
  action: 'Actions',
} as const

export type SlashCategory = keyof typeof SLASH_CATEGORY_TITLES

export const SLASH_CATEGORY_ORDER = Object.keys(SLASH_CATEGORY_TITLES) as SlashCategory[]

/** What the menu knows when it decides which commands to offer. */
export interface SlashRequest {
  /** The position of the slash. */
  from: number
  /** The end of what was typed, which is the cursor. */
  pos: number
  selectedText: string
  /** Null for a text that has no file yet, such as a new quick capture. */
  notePath: string | null
  vaultPath: string | null
}

/** What a chosen command gets. It replaces the text from `from` to `pos`, which is the typed command. */
export interface SlashCommandContext extends SlashRequest {
  view: EditorView
  source?: 'slash'
}

export interface SlashCommand {
  /** The command's uses are counted by this id, so it must never change. */
  id: string
  /** The word that the user types after the slash. */
  trigger: string
  title: string
  category: SlashCategory
  icon: string
  keywords: readonly string[]
  /** The Markdown or the format that the command inserts. The menu shows it at the end of the command's line. */
  shortcut?: string
  description?: string
  /** A higher priority raises the command in searches and in the menu. */
  priority?: number
  /** The menu leaves out a command that can't run here. */
  isAvailable?(request: SlashRequest): boolean
  /** Returns whether the command changed something. */
  execute(context: SlashCommandContext): boolean | Promise<boolean>
}

/** For commands that need the note's file, which a new quick capture doesn't have. */
export const hasNote = ({ notePath }: SlashRequest): boolean => notePath !== null

export const inCategory = (category: SlashCategory, commands: readonly Omit<SlashCommand, 'category'>[]) =>
  commands.map((command): SlashCommand => ({ ...command, category }))
