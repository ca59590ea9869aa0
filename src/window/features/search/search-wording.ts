import type { AppThemeId } from '#shared/settings/index.ts'

/** Two themes speak like the machines that they look like. */
export interface SearchWording {
  /** The class of the theme's own rows. */
  family: string
  /** Rows of text only, with a sign before the selected one. */
  isPlain: boolean
  placeholder: string
  heading(name: string): string
  title(title: string): string
  /** What was typed, and that nothing was found. */
  nothing(words: string): [string, string?]
  /** Before anything was typed. */
  start: string
  move: string
  open: string
  close: [keys: string, name: string]
  count(count: number): string
}

const ordinary: SearchWording = {
  family: '',
  isPlain: false,
  placeholder: 'Search notes by name or content...',
  heading: (name) => name,
  title: (title) => title,
  nothing: (words) => [`No results found for “${words}”`],
  start: 'Start typing to search your notes...',
  move: 'Navigate',
  open: 'Open',
  close: ['ESC', 'Close'],
  count: (count) => (count === 1 ? '1 result' : `${count} results`),
}

const terminal: SearchWording = {
  family: 'terminal-command',
  isPlain: true,
  placeholder: '',
  heading: (name) => `// ${name.toLowerCase()}`,
  title: (title) => `${title.toLowerCase().replace(/\s+/g, '-')}.md`,
  nothing: (words) => [`$ grep -r "${words}" ./`, 'No matches found.'],
  start: '$ _',
  move: 'nav',
  open: 'open',
  close: ['esc', 'quit'],
  count: (count) => `${count} found`,
}

const arcade: SearchWording = {
  family: 'arcade-command',
  isPlain: true,
  placeholder: '',
  heading: (name) => name.toUpperCase(),
  title: (title) => title.toUpperCase(),
  nothing: (words) => [`SEARCH: "${words.toUpperCase()}"`, 'NO MATCHES FOUND'],
  start: 'READY PLAYER ONE',
  move: 'MOVE',
  open: 'SELECT',
  close: ['ESC', 'EXIT'],
  count: (count) => `${count} FOUND`,
}

export const wordingOf = (theme: AppThemeId): SearchWording =>
  theme === 'terminal' ? terminal : theme === 'arcade' ? arcade : ordinary
