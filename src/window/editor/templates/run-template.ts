import type {
  TemplateCursor,
  TemplateRunResult,
  TemplateSideEffect,
  TemplateWindowMessage,
  TemplateWorkerContext,
} from '#workers/templates/messages.ts'
import { compileTemplate } from './compile-template.ts'
import type { HeldTexts } from './held-texts.ts'
import { serveTemplateHostRequest } from './host-requests.ts'
import type { TemplateRunContext } from './types.ts'
import { readWorkerMessage } from './worker-message.ts'

export const TEMPLATE_INCLUDE_DEPTH_LIMIT = 5
export const TEMPLATE_WORKER_IDLE_MS = 30_000
/** Only a script with an endless loop sends more messages. Such a script would never be idle. */
const MOST_MESSAGES = 2000

export interface TemplateRunOptions {
  /** How many templates include this one. */
  depth?: number
  /** What the marks in the text stand for. */
  held?: HeldTexts
}

const emptyTemplateResult = (logs: string[] = []): TemplateRunResult => ({
  output: '',
  cursors: [],
  cursorAppends: [],
  frontmatter: [],
  fileOps: [],
  newNotes: [],
  logs,
})

/** The line that says why a run failed. */
export const templateRunError = ({ logs }: TemplateRunResult): string | null =>
  logs.find((line) => /^\[templater\] (?:idle|runtime error|worker error)/.test(line)) ?? null

const toWorkerContext = ({ settings, userScripts = [], ...context }: TemplateRunContext): TemplateWorkerContext => ({
  activeNotePath: context.activeNotePath,
  activeNoteTitle: context.activeNoteTitle,
  activeNoteContent: context.activeNoteContent,
  selection: context.selection,
  vaultPath: context.vaultPath,
  userScripts: settings['files.dynamicTemplatesUserScriptsEnabled'] === true ? userScripts : [],
})

function recordSideEffect(result: TemplateRunResult, { op, payload }: TemplateSideEffect): void {
  switch (op) {
    case 'cursor_append':
      return void result.cursorAppends.push(payload)
    case 'frontmatter_set':
      return void result.frontmatter.push({ op: 'set', ...payload })
    case 'frontmatter_delete':
      return void result.frontmatter.push({ op: 'delete', ...payload })
    case 'create_new':
      return void result.newNotes.push(payload)
    case 'rename':
    case 'move':
      return void result.fileOps.push({ op, target: payload })
  }
}

function addIncluded(result: TemplateRunResult, included: TemplateRunResult): void {
  result.cursorAppends.push(...included.cursorAppends)
  result.frontmatter.push(...included.frontmatter)
  result.fileOps.push(...included.fileOps)
  result.newNotes.push(...included.newNotes)
  result.logs.push(...included.logs)
}

/**
 * Runs the scripts of a template in a worker of its own, see `template-sandbox.js`. It never throws: for errors see
 * `templateRunError`. Nothing that the scripts ask for is changed yet.
 */
export async function runTemplate(
  text: string,
  context: TemplateRunContext,
  { depth = 0, held }: TemplateRunOptions = {},
): Promise<TemplateRunResult> {
  if (depth > TEMPLATE_INCLUDE_DEPTH_LIMIT) {
    const line = `[templater] include depth limit (${TEMPLATE_INCLUDE_DEPTH_LIMIT}) exceeded`
    return emptyTemplateResult([line])
  }
  const { default: workerCode } = await import('#workers/templates/run-template.ts?bundled')
  return new Promise((resolve) => {
    const result = emptyTemplateResult()
    const { body } = compileTemplate(text, held)
    const worker = new Worker('/template-sandbox.js')
    const tell = (message: TemplateWindowMessage) => worker.postMessage(message)
    let isOver = false
    let messages = 0
    let unanswered = 0
    let idle: ReturnType<typeof setTimeout> | undefined

    const finish = (output = '', cursors: TemplateCursor[] = []) => {
      isOver = true
      clearTimeout(idle)
      worker.terminate()
      resolve({ ...result, output, cursors })
    }
    const fail = (line: string) => {
      result.logs.push(`[templater] ${line}`)
      finish()
    }
    const waitForMessage = () => {
      clearTimeout(idle)
      // A script that waits for an answer is not idle, however long the user thinks about it.
      if (unanswered) return
      idle = setTimeout(() => fail(`idle ${TEMPLATE_WORKER_IDLE_MS}ms - terminated`), TEMPLATE_WORKER_IDLE_MS)
    }
    const include = (included: string) => runTemplate(included, context, { depth: depth + 1 })

    worker.onerror = ({ message }) => !isOver && fail(`worker error: ${message || 'The worker could not be loaded'}`)
    worker.onmessage = ({ data }) => {
      if (isOver) return
      const message = readWorkerMessage(data)
      if (!message) return fail('runtime error: A script sent what nobody can read')
      if (++messages > MOST_MESSAGES) return fail('runtime error: The template asks for too much')
      if (message.type === 'host_request') unanswered++
      waitForMessage()
      switch (message.type) {
        case 'host_request':
          return void serveTemplateHostRequest(message, context, include).then(({ answer, included }) => {
            if (isOver) return
            if (included) addIncluded(result, included)
            tell({ type: 'host_response', id: message.id, ...answer })
            unanswered--
            waitForMessage()
          })
        case 'side_effect':
          return recordSideEffect(result, message)
        case 'log':
          return void result.logs.push(message.line)
        case 'error':
          return fail(`runtime error: ${message.message}`)
        case 'result':
          return finish(message.output, message.cursors)
      }
    }
    waitForMessage()
    worker.postMessage(workerCode)
    tell({ type: 'run', body, ctx: toWorkerContext(context) })
  })
}
