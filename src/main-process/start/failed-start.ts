import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { findBrowser, snapFolder, startBrowser } from '#desktop/windows/browser.ts'
import { isDamage, isFull, suspectDamage } from '../database/file-failures.ts'
import { dataFolder, programFolder } from '../folders.ts'

/** What a browser needs for one small page. */
const ENOUGH_ROOM = 16 * 1024 * 1024

/** The data folder's disk may be the full one, and often holds the usual folder for such files as well. */
function findRoom(snap?: string): string | null {
  for (const parent of snap ? [snap] : [tmpdir(), process.env.XDG_RUNTIME_DIR, '/dev/shm']) {
    if (!parent) continue
    let folder: string | null = null
    try {
      folder = mkdtempSync(join(parent, 'yorv-message-'))
      writeFileSync(join(folder, 'room'), Buffer.alloc(ENOUGH_ROOM))
      rmSync(join(folder, 'room'))
      return folder
    } catch {
      if (folder) rmSync(folder, { recursive: true, force: true })
    }
  }
  return null
}

const escapeHtml = (text: string) => text.replace(/[&<>]/g, (letter) => `&#${letter.charCodeAt(0)};`)

function describe(error: unknown): { title: string; text: string; detail: string } {
  if (isFull(error))
    return {
      title: 'The disk is full',
      text: 'Yorv needs some room for its index in the folder below. Your notes are untouched. Free some space on its disk, then start Yorv again.',
      detail: dataFolder(),
    }
  if (isDamage(error))
    return {
      title: 'The index is damaged',
      text: 'Your notes are untouched. Start Yorv again: it will make a new index from them. The old one stays in the folder below.',
      detail: dataFolder(),
    }
  return {
    title: 'Yorv could not start',
    text: 'Your notes are untouched. This is what went wrong:',
    detail: error instanceof Error ? error.message : String(error),
  }
}

function pageOf(error: unknown): string {
  const { title, text, detail } = describe(error)
  return `<!doctype html>
<meta charset="utf-8" />
<title>${escapeHtml(title)} - Yorv</title>
<link rel="icon" href="${pathToFileURL(join(programFolder(), 'assets/icons/icon.png'))}" />
<script>moveTo((screen.availWidth - outerWidth) / 2, (screen.availHeight - outerHeight) / 3)</script>
<style>
  :root { color-scheme: light dark; --paper: #fbfcfd; --text: #1a1c20; --text-2: #4c5059; --line: #e3e6eb }
  @media (prefers-color-scheme: dark) {
    :root { --paper: #0f172a; --text: #ececef; --text-2: #b4bccb; --line: #273247 }
  }
  body { margin: 0; padding: 28px 32px; background: var(--paper); color: var(--text-2); font: 14px/1.55 Inter, system-ui, sans-serif }
  h1 { margin: 0 0 8px; color: var(--text); font-size: 18px; font-weight: 600 }
  p { margin: 0 0 16px }
  code { display: block; border-top: 1px solid var(--line); padding-top: 12px; font: 12px/1.5 ui-monospace, monospace; overflow-wrap: anywhere; user-select: text }
</style>
<h1>${escapeHtml(title)}</h1>
<p>${escapeHtml(text)}</p>
<code>${escapeHtml(detail)}</code>`
}

/** Has the next start mend a damaged index. Returns what is in the way: on a full disk, even this fails. */
function preventNextFailure(error: unknown): unknown {
  try {
    if (isDamage(error)) suspectDamage(join(dataFolder(), 'yorv.db'))
    return error
  } catch (obstacle) {
    return obstacle
  }
}

/** Says in a window why the program can't start, and ends when that is closed. Without a display only the log tells. */
export async function showFailedStart(error: unknown, closing: Promise<void>): Promise<void> {
  const cause = preventNextFailure(error)
  const executable = findBrowser()
  const profile = process.env.DISPLAY && executable ? findRoom(snapFolder(executable)) : null
  if (!executable || !profile) return
  try {
    const page = join(profile, 'message.html')
    writeFileSync(page, pageOf(cause))
    const browser = startBrowser(executable, profile, [
      '--ozone-platform=x11',
      '--class=Yorv',
      '--window-size=520,280',
      `--app=${pathToFileURL(page)}`,
    ])
    void closing.then(browser.close)
    await browser.ended
  } finally {
    rmSync(profile, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 })
  }
}
