import { setTimeout as delay } from 'node:timers/promises'
import type { DesktopWindow } from '#desktop'
import { askInPage } from '../shell/questions.ts'
import { savePages, whyNotSaved } from '../shell/save-pages.ts'
import {
  answersAtAll,
  closeDisks,
  isOnNetwork,
  isSilent,
  untilAnswers,
  waitForSilentDisks,
} from '../vault/files/index.ts'
import { removeBrowserCopies } from '../vault/unsaved-texts/index.ts'
import type { Program } from './program.ts'
import type { Steps } from './subject.ts'

/**
 * Whether the window still answers. On a slow disk or machine, a page may not save in time, but still answers. A window
 * that can't be asked, such as a tab in the user's own browser, counts as one that answers.
 */
const answers = (window: DesktopWindow, longestWait: number) =>
  Promise.race([
    window
      .evaluate('0')
      .catch(() => null)
      .then(() => true),
    delay(longestWait, false),
  ])

/** Notes a main window that hangs for the next start. */
async function isMainWindowHung({ shell, hungWindow }: Program, longestWait = 3000): Promise<boolean> {
  const window = shell.windows.getMainWindow()
  const isHung = Boolean(window && !(await answers(window, longestWait)))
  if (isHung) hungWindow.set(true)
  return isHung
}

const MOST_WAITS = 10

/** On a slow network disk, a single note may take longer than the pages are waited for. */
async function isDiskSlow(program: Program): Promise<boolean> {
  const vault = program.context.getVaultPath()
  return vault !== null && isOnNetwork(vault) && (await answersAtAll(vault))
}

/** Runs first, while everything that a save needs still works. Returns false if words of the user would be lost. */
export async function saveTexts(program: Program): Promise<boolean> {
  // The pages are asked first, so that they know what is refused from now on to be lost.
  const saving = savePages(program.context.pages)
  waitForSilentDisks(false)
  let outcome = await saving
  for (let waits = 1; outcome === 'no answer'; waits++) {
    if ((await isMainWindowHung(program)) || !(await isDiskSlow(program))) return true
    if (waits === MOST_WAITS) return false
    outcome = await savePages(program.context.pages)
  }
  return outcome === 'saved'
}

export async function mayLoseTexts(program: Program): Promise<boolean> {
  const { context, shell } = program
  const page = context.pages.main()
  // A window that hangs would never answer the question, and the program could not be ended any more. One that is only
  // slow has to ask, since words are at stake.
  if (!page || (await isMainWindowHung(program, 20_000))) return true
  shell.windows.showMainWindow()
  const button = await askInPage(page, {
    title: 'Your text could not be saved',
    message: `${whyNotSaved()} If you quit now, what you typed last is lost.`.trim(),
    buttons: ['Keep Yorv open', 'Quit without saving'],
    isDangerous: true,
  })
  const mayLose = button === 1 || !page.alive
  if (!mayLose) void waitAgain(context)
  return mayLose
}

/** The program stays open. Once the vault's disk answers, the pages ask again for what they were refused meanwhile. */
async function waitAgain({ pages, getVaultPath }: Program['context']): Promise<void> {
  waitForSilentDisks(true)
  const vaultPath = getVaultPath()
  if (!vaultPath || !isSilent(vaultPath)) return
  await untilAnswers(vaultPath)
  if (vaultPath === getVaultPath()) pages.broadcast('vault-returned', { vaultPath })
}

/** The steps that end the program, in their order. */
export const quitSteps = ({ context, shell, subjects, spelling, server }: Program): Steps[] => [
  shell.stop,
  ...subjects.toReversed().map((subject) => subject?.stop ?? {}),
  {
    disks: closeDisks,
    spelling: () => spelling.stop(),
    windows: () => context.desktop.close(),
    'what earlier versions left': () => removeBrowserCopies(context.dataFolder),
    'page server': () => server.close(),
    'index database': () => context.index.getDb().close(),
  },
]
