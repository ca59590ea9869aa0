import { notesController } from '#core/notes/index.ts'

export function parseStartupTemplates(value: unknown): string[] {
  if (typeof value !== 'string' || !value.trim()) return []
  try {
    const paths: unknown = JSON.parse(value)
    return Array.isArray(paths) ? paths.filter((path) => typeof path === 'string') : []
  } catch (error) {
    console.warn('[startupTemplates] malformed startup templates JSON', error)
    return []
  }
}

export async function readTemplateFile(vaultPath: string, path: string): Promise<string | null> {
  try {
    return await notesController.read(path.startsWith('/') ? path : `${vaultPath}/${path}`)
  } catch (error) {
    console.warn('[startupTemplates] readFile failed', error)
    return null
  }
}

/**
 * Runs the templates that the user wants at each start, one after the other. They stand in no note, so that nothing
 * comes of their text and of the changes that they ask for.
 */
export async function runStartupTemplates({
  vaultPath,
  settings,
}: {
  vaultPath: string
  settings: Readonly<Record<string, unknown>>
}): Promise<void> {
  const paths = parseStartupTemplates(settings['files.startupTemplates'])
  if (!paths.length) return
  const { runTemplate } = await import('#editor/templates/index.ts')
  const context = {
    activeNotePath: null,
    activeNoteTitle: null,
    activeNoteContent: null,
    selection: '',
    vaultPath,
    settings,
    readFile: (path: string) => readTemplateFile(vaultPath, path),
  }
  for (const path of paths) {
    const text = await readTemplateFile(vaultPath, path)
    if (text === null) continue
    try {
      await runTemplate(text, context)
    } catch (error) {
      console.warn('[startupTemplates] template execution failed for', path, error)
    }
  }
}
