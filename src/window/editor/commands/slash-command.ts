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

/** What is known while the menu is computed. */
export interface SlashRequest {
  /** The position of the slash. */
  from: number
  /** The end of what was typed, which is the cursor. */
  pos: number
  selectedText: string
  /** Null in what is not saved yet, such as a new quick capture. */
  notePath: string | null
  vaultPath: string | null
}

/** What a chosen command runs with. The text from `from` to `pos` is the typed command, which it replaces. */
export interface SlashCommandContext extends SlashRequest {
  view: EditorView
  source?: 'slash'
}

export interface SlashCommand {
  /** The command's uses are counted by this id, so it must never change. */
  id: string
  /** Typed after the slash. */
  trigger: string
  title: string
  category: SlashCategory
  icon: string
  keywords: readonly string[]
  /** A hint at the end of its line: the Markdown or the format that it gives. */
  shortcut?: string
  description?: string
  /** Raises it in searches and in the menu. */
  priority?: number
  /** The menu leaves out a command that can't run here. */
  isAvailable?(request: SlashRequest): boolean
  /** Returns whether it did something. */
  execute(context: SlashCommandContext): boolean | Promise<boolean>
}

/** For commands that change what surrounds the text, or have nothing to change in a capture. */
export const hasNote = ({ notePath }: SlashRequest): boolean => notePath !== null

export const inCategory = (category: SlashCategory, commands: readonly Omit<SlashCommand, 'category'>[]) =>
  commands.map((command): SlashCommand => ({ ...command, category }))
