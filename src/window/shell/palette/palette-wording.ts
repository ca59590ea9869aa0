/** The texts of the palette, which differ in two themes that look like old computers. */
export interface PaletteWording {
  /** The prefix of the theme's style classes. */
  family: string
  placeholder: string
  heading(name: string): string
  title(title: string): string
  /** The lines that say that nothing was found. */
  nothing(words: string): [string, string?]
  move: string
  run: string
  close: [keys: string, name: string]
  count(count: number): string
  /** The rows have no icons, but a sign before the selected one. */
  isPlain: boolean
}

const ordinary: PaletteWording = {
  family: '',
  placeholder: 'Type a command...',
  heading: (name) => name,
  title: (title) => title,
  nothing: (words) => [`No commands found for “${words}”`],
  move: 'Navigate',
  run: 'Run',
  close: ['ESC', 'Close'],
  count: (count) => (count === 1 ? '1 command' : `${count} commands`),
  isPlain: false,
}

const terminal: PaletteWording = {
  family: 'terminal-command',
  placeholder: '',
  heading: (name) => `// ${name}`,
  title: (title) => title.toLowerCase().replace(/\s+/g, '-'),
  nothing: (words) => [`$ search "${words}"`, 'No matches found.'],
  move: 'nav',
  run: 'exec',
  close: ['esc', 'quit'],
  count: (count) => (count === 1 ? '1 cmd' : `${count} cmds`),
  isPlain: true,
}

const arcade: PaletteWording = {
  family: 'arcade-command',
  placeholder: '',
  heading: (name) => name.toUpperCase(),
  title: (title) => title.toUpperCase(),
  nothing: (words) => [`COMMAND: "${words.toUpperCase()}"`, 'COMMAND NOT FOUND'],
  move: 'MOVE',
  run: 'EXEC',
  close: ['ESC', 'EXIT'],
  count: (count) => (count === 1 ? '1 CMD' : `${count} CMDS`),
  isPlain: true,
}

export const wordingOf = (theme: string): PaletteWording => ({ terminal, arcade })[theme] ?? ordinary
