import { setTimeout as delay } from 'node:timers/promises'
import type { DesktopWindow } from '#desktop'
import { savePages } from '../shell/save-pages.ts'
import { removeBrowserCopies } from '../vault/unsaved-texts/index.ts'
import type { Program } from './program.ts'
import type { Steps } from './subject.ts'

/**
 * A slow disk or machine may keep a page from saving in time, but not from answering. One that can't be asked, such as
 * a tab in the user's own browser, does not hang.
 */
const answers = (window: DesktopWindow) =>
  Promise.race([
    window
      .evaluate('0')
      .catch(() => null)
      .then(() => true),
    delay(3000, false),
  ])

/** How the program ends, in this order. */
export const quitSteps = ({ context, shell, subjects, spelling, server, hungWindow }: Program): Steps[] => [
  // First, while everything still runs that a saved note needs.
  {
    async 'unsaved texts'() {
      if (await savePages(context.pages)) return
      const window = shell.windows.getMainWindow()
      if (window && !(await answers(window))) hungWindow.set(true)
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
