import { readClipboard } from '#core/platform/index.ts'
import { pathBaseName, withoutNoteSuffix } from '#shared/paths/index.ts'
import { errorText } from '#shared/result.ts'
import type {
  TemplateFileRef,
  TemplateHostAnswer,
  TemplateHostRequest,
  TemplateRunResult,
  TemplateUiRequest,
} from '#workers/templates/messages.ts'
import { placeCursor } from './cursor-marks.ts'
import { extractCursorMarker } from './simple-variables.ts'
import type { TemplateRunContext } from './types.ts'
import { requestTemplateUi } from './ui-requests.ts'

export interface ServedRequest {
  answer: TemplateHostAnswer
  /** The run of an included template, which belongs to the one that asked. */
  included?: TemplateRunResult
}

const lowerName = (name: string) => withoutNoteSuffix(name).toLowerCase()

/** Returns the paths to which a name or link in a template may lead, the most likely first. */
export function templatePaths(nameOrLink: string, vaultPath: string | null): string[] {
  const name = nameOrLink.replace(/^!?\[\[|\]\]$/g, '').trim()
  const names = /\.\w+$/.test(name) ? [name] : [name, `${name}.md`]
  return vaultPath === null ? names : [...names, ...names.map((one) => `${vaultPath}/${one}`)]
}

/** Finds a file by its path, which can be relative to the vault, or by its name in any folder. */
function findFile({ notesIndex, vaultPath }: TemplateRunContext, nameOrLink: string): TemplateFileRef | null {
  const paths = templatePaths(nameOrLink, vaultPath)
  const name = lowerName(paths[0]!)
  const found = notesIndex?.find(({ path }) => paths.includes(path) || lowerName(pathBaseName(path)) === name)
  if (!found) return null
  const fileName = pathBaseName(found.path)
  return { path: found.path, basename: withoutNoteSuffix(fileName), name: fileName }
}

async function readTemplate(nameOrLink: string, context: TemplateRunContext): Promise<string | null> {
  const { readFile, vaultPath } = context
  if (!readFile) return null
  const found = findFile(context, nameOrLink)
  for (const path of [...templatePaths(nameOrLink, vaultPath), ...(found ? [found.path] : [])]) {
    try {
      const text = await readFile(path)
      if (text !== null) return text
    } catch (error) {
      console.warn('[templateEngine] readFile failed, trying next candidate', error)
    }
  }
  return null
}

async function serve(
  { op, payload }: TemplateHostRequest,
  context: TemplateRunContext,
  include: (text: string) => Promise<TemplateRunResult>,
): Promise<ServedRequest> {
  switch (op) {
    case 'prompt':
    case 'suggester':
    case 'multi_suggester':
      return { answer: await requestTemplateUi({ kind: op, ...(payload as object) } as TemplateUiRequest) }
    case 'clipboard':
      return { answer: { value: await readClipboard() } }
    case 'file_exists':
      return { answer: { value: findFile(context, payload as string) !== null } }
    case 'file_find_tfile':
      return { answer: { value: findFile(context, payload as string) } }
    case 'file_content':
      return { answer: { value: (await context.readFile?.(payload as string)) ?? null } }
    case 'include': {
      const text = await readTemplate(payload as string, context)
      if (text === null) return { answer: { value: { output: '' } } }
      const included = await include(text)
      const { text: output } = extractCursorMarker(placeCursor(included))
      return { answer: { value: { output } }, included }
    }
  }
}

/** Returns what a script asks for. The payload has been checked. */
export const serveTemplateHostRequest = (...request: Parameters<typeof serve>): Promise<ServedRequest> =>
  serve(...request).catch((error: unknown) => ({ answer: { value: null, error: errorText(error) } }))
