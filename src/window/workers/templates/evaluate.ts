import type { ScriptOutput } from './script-output.ts'

type Script = (...values: unknown[]) => Promise<unknown>

export const AsyncFunction = (async () => {}).constructor as new (...parametersAndBody: string[]) => Script

/** What a script of a page or of Node.js would look for. */
export const PAGE_GLOBALS = [
  'window',
  'document',
  'globalThis',
  'self',
  'global',
  'require',
  'process',
  'fetch',
  'Function',
  'XMLHttpRequest',
  'WebSocket',
  'localStorage',
  'sessionStorage',
  'indexedDB',
  'navigator',
  'location',
]

/**
 * Named in scripts, these are nothing. What keeps scripts from the window, the network and the disk is the worker in
 * which they run, see `template-sandbox.js`.
 */
const TEMPLATE_BLOCKED_GLOBALS = [...PAGE_GLOBALS, 'history', 'parent', 'top', 'frames']

/** Runs a compiled template; fails with what its script throws. */
export async function evaluateCompiledTemplate(body: string, tp: object, output: ScriptOutput): Promise<void> {
  const names = ['tp', '__emit', 'console', ...TEMPLATE_BLOCKED_GLOBALS]
  const script = new AsyncFunction(...names, `var eval = undefined, arguments = undefined;\n${body}`)
  await script(tp, output.emit, { log: output.log })
}
