import { setTimeout as delay } from 'node:timers/promises'
import type { DesktopWindow } from '#desktop'
import { savePages } from '../shell/save-pages.ts'
import { removeBrowserCopies } from '../vault/unsaved-texts/index.ts'
import type { Program } from './program.ts'
import type { Steps } from './subject.ts'

/**
 * Whether the window still answers. On a slow disk or machine, a page may not save in time, but still answers. A window
 * that can't be asked, such as a tab in the user's own browser, counts as one that answers.
 */
const answers = (window: DesktopWindow) =>
  Promise.race([
    window
      .evaluate('0')
      .catch(() => null)
      .then(() => true),
    delay(3000, false),
  ])

/** The steps that end the program, in their order. */
export const quitSteps = ({ context, shell, subjects, spelling, server, hungWindow }: Program): Steps[] => [
  // Unsaved texts come first, while all services that they need still run.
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
