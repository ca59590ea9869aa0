import { spawn } from 'node:child_process'

export type RunCommand = (program: string, args: string[]) => Promise<void>

/** Without a window or output; whatever comes of it, the next entry is still written. */
const runHidden: RunCommand = (program, args) =>
  new Promise((resolve) => {
    const child = spawn(program, args, { windowsHide: true, stdio: 'ignore' })
    child.once('error', () => resolve())
    child.once('close', () => resolve())
  })

type Entry = [key: string, name: string | null, data: string, type?: 'REG_NONE']

const CLASSES = 'HKCU\\Software\\Classes'
const PROGRAM_ID = 'Yorv.Markdown'
const CAPABILITIES = 'Software\\Yorv\\Capabilities'

/** Offers Yorv for Markdown files to the Windows user who runs it; the user's own choice of a program stays. */
export async function registerMarkdownFileAssociations(
  exe: string = process.execPath,
  run: RunCommand = runHidden,
): Promise<void> {
  const icon = `"${exe}",0`
  const open = `"${exe}" "%1"`
  const program = `${CLASSES}\\Applications\\Yorv.exe`
  const entries: Entry[] = [
    [`${CLASSES}\\${PROGRAM_ID}`, null, 'Markdown Document'],
    [`${CLASSES}\\${PROGRAM_ID}\\DefaultIcon`, null, icon],
    [`${CLASSES}\\${PROGRAM_ID}\\shell\\open\\command`, null, open],
    [`${CLASSES}\\.md\\OpenWithProgids`, PROGRAM_ID, '', 'REG_NONE'],
    [`${CLASSES}\\.markdown\\OpenWithProgids`, PROGRAM_ID, '', 'REG_NONE'],
    [program, 'FriendlyAppName', 'Yorv'],
    [`${program}\\DefaultIcon`, null, icon],
    [`${program}\\shell\\open\\command`, null, open],
    [`${program}\\SupportedTypes`, '.md', ''],
    [`${program}\\SupportedTypes`, '.markdown', ''],
    [`HKCU\\${CAPABILITIES}`, 'ApplicationName', 'Yorv'],
    [`HKCU\\${CAPABILITIES}`, 'ApplicationDescription', 'Open and edit Markdown files in Yorv.'],
    [`HKCU\\${CAPABILITIES}\\FileAssociations`, '.md', PROGRAM_ID],
    [`HKCU\\${CAPABILITIES}\\FileAssociations`, '.markdown', PROGRAM_ID],
    ['HKCU\\Software\\RegisteredApplications', 'Yorv', CAPABILITIES],
  ]
  await Promise.all(
    entries.map(([key, name, data, type = 'REG_SZ']) =>
      run('reg.exe', ['add', key, ...(name === null ? ['/ve'] : ['/v', name]), '/t', type, '/d', data, '/f']),
    ),
  )
}
