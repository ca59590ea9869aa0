import type { TemplateUserScript, TemplateWorkerContext } from '../messages.ts'
import { AsyncFunction, PAGE_GLOBALS } from '../evaluate.ts'

const USER_SCRIPT_GLOBALS = {
  Math,
  JSON,
  String,
  Number,
  Array,
  Object,
  Promise,
  Date,
  Boolean,
  RegExp,
  parseInt,
  parseFloat,
  isNaN,
  isFinite,
}

async function load(user: Record<string, unknown>, { name, source }: TemplateUserScript): Promise<void> {
  let script
  try {
    const names = ['module', 'exports', ...Object.keys(USER_SCRIPT_GLOBALS), ...PAGE_GLOBALS]
    script = new AsyncFunction(...names, `'use strict';\n${source}\nreturn module.exports`)
  } catch (error) {
    return console.warn('[templateWorker] user script compilation failed for', name, error)
  }
  try {
    const module: { exports: unknown } = { exports: {} }
    const returned = await script(module, module.exports, ...Object.values(USER_SCRIPT_GLOBALS))
    const exported = typeof returned === 'function' ? returned : module.exports
    if (typeof exported === 'function') user[name] = exported
    else Object.assign(user, exported)
  } catch (error) {
    console.warn('[templateWorker] user script execution failed for', name, error)
  }
}

/** `tp.user`: what the user's own scripts offer. */
export async function tpUserModule({ userScripts }: TemplateWorkerContext): Promise<object> {
  const user: Record<string, unknown> = {}
  for (const script of userScripts) await load(user, script)
  return user
}
