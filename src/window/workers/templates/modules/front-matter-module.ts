import { readFrontMatter } from '#shared/markdown/index.ts'
import type { TemplateWorkerContext } from '../messages.ts'
import { tellWindow } from '../window-requests.ts'

/** `tp.frontmatter`: the note's own, with what the script has set. */
export function tpFrontmatterModule({ activeNoteContent }: TemplateWorkerContext): object {
  const values: Record<string, unknown> = readFrontMatter(activeNoteContent ?? '')
  const methods: Record<string, unknown> = {
    set(key: unknown, value: unknown) {
      const name = String(key)
      tellWindow({ type: 'side_effect', op: 'frontmatter_set', payload: { key: name, value } })
      if (!Object.hasOwn(methods, name)) values[name] = value
    },
    delete(key: unknown) {
      const name = String(key)
      tellWindow({ type: 'side_effect', op: 'frontmatter_delete', payload: { key: name } })
      if (!Object.hasOwn(methods, name)) delete values[name]
    },
  }
  for (const name of Object.keys(methods))
    Object.defineProperty(values, name, { value: methods[name], configurable: true, writable: true, enumerable: false })
  // Direct assignments do nothing: only `set` records a value.
  return new Proxy(values, { set: () => true })
}
