import { savePages } from '../shell/save-pages.ts'
import { removeBrowserCopies } from '../vault/unsaved-texts/index.ts'
import type { Program } from './program.ts'
import type { Steps } from './subject.ts'

/** How the program ends, in this order. */
export const quitSteps = ({ context, shell, subjects, spelling, server, hungWindow }: Program): Steps[] => [
  // First, while everything still runs that a saved note needs.
  {
    async 'unsaved texts'() {
      if (!(await savePages(context.pages))) hungWindow.set(true)
    },
  },
  shell.stop,
  ...subjects.toReversed().map((subject) => subject?.stop ?? {}),
  {
    spelling: () => spelling.stop(),
    windows: () => context.desktop.close(),
    'what earlier versions left': () => removeBrowserCopies(context.dataFolder),
    'page server': () => server.close(),
    'index database': () => context.index.getDb().close(),
  },
]
