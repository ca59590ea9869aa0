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
      { text: 'The window opens as you left it, before your vault has been read.', type: 'new' },
      { text: 'Large vaults stay quick while files change.', type: 'improved' },
    ],
  },
]
