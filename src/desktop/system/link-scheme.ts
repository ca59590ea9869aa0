import { mkdir, readFile, rm, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { runProgram } from './programs.ts'

/** Makes the command the user's program for links such as "yorv://…". The link follows as its last argument. */
export async function registerLinkScheme(scheme: string, command: string[], icon: string): Promise<void> {
  const folder = join(process.env.XDG_DATA_HOME || join(homedir(), '.local/share'), 'applications')
  const name = `${scheme}-links.desktop`
  const file = join(folder, name)
  const entry = [
    '[Desktop Entry]',
    'Type=Application',
    'Name=Yorv',
    `Exec=${command.map(quoteArgument).join(' ')} %u`,
    ...(icon ? [`Icon=${icon}`] : []),
    `MimeType=x-scheme-handler/${scheme};`,
    'NoDisplay=true',
    'StartupNotify=false',
    '',
  ].join('\n')
  // Written only once, so that a user who has chosen another program since then keeps it.
  if ((await readFile(file, 'utf8').catch(() => '')) === entry) return
  await mkdir(folder, { recursive: true })
  await writeFile(file, entry)
  try {
    await runProgram('xdg-mime', ['default', name, `x-scheme-handler/${scheme}`])
  } catch (error) {
    await rm(file, { force: true })
    throw error
  }
}

/** Quoted for the command line, then once more as a text of the file. */
function quoteArgument(argument: string): string {
  const quoted = `"${argument.replace(/["`$\\]/g, '\\$&').replaceAll('%', '%%')}"`
  return quoted.replaceAll('\\', '\\\\')
}
