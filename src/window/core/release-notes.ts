export type ReleaseNoteType = 'new' | 'improved' | 'fixed'

export interface ReleaseNote {
  version: string
  /** YYYY-MM-DD */
  date: string
  items: readonly { text: string; type: ReleaseNoteType }[]
}

/** Newest first; the first describes the running version. */
export const RELEASE_NOTES: readonly ReleaseNote[] = [
  {
    version: '4.6.2-beta',
    date: '2026-10-26',
    items: [
      { text: 'Write your first note right after the start, with a short guide beside it.', type: 'new' },
      { text: 'Bring a folder of Markdown notes, and see what is in it before you begin.', type: 'new' },
      { text: 'Read and write two notes side by side.', type: 'new' },
      { text: 'Find notes by their words or by what they mean, and every command in one palette.', type: 'new' },
      { text: 'See the tasks of all your notes on one page, and plan your week around them.', type: 'new' },
      { text: 'Ask Brain answers questions from your notes, once you choose an AI provider.', type: 'new' },
      { text: 'Catch thoughts, links and voice memos from any program.', type: 'new' },
      { text: 'Keep boards, drawings and collections beside your notes.', type: 'new' },
      { text: 'Sync your notes between your devices, encrypted before they leave one.', type: 'new' },
      { text: 'Write in the cells of a table without leaving your note.', type: 'new' },
      { text: 'Lock a note or a whole folder with a password.', type: 'new' },
      { text: 'The window opens as you left it, before your vault has been read.', type: 'improved' },
      { text: 'Large vaults stay quick while files change.', type: 'improved' },
      { text: 'What you typed last comes back even when the program ends without a word.', type: 'improved' },
    ],
  },
]
