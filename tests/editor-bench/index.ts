import type { EditorView } from '@codemirror/view'
import type { Page } from 'playwright-core'
import { beforeAll } from 'vitest'
import { testPage } from '#tests/pages/test-page.ts'

/** A module below src/window/editor, the name of an export, and the arguments of a function or the value for a facet. */
export type Part = [path: string, name: string, ...options: unknown[]]

/** An editor in a real page: for everything that depends on layout, focus, selection or the pointer. */
export interface EditorBench {
  readonly page: Page
  /** Puts a new editor in place of the last one, focused if "|" in the text tells where the cursor stands. */
  open(text: string, parts: Part[]): Promise<void>
  /** The text, with "|" at the cursor or "<" and ">" around the selection. */
  text(): Promise<string>
  /** The outer HTML of the editor's elements that match, without what tells nothing. */
  html(selector: string): Promise<string[]>
  /** Runs in the page, so it can use nothing but its arguments. */
  run<Result, Given = undefined>(
    work: (view: EditorView, given: Given) => Result,
    given?: Given,
  ): Promise<Awaited<Result>>
  /** What the editor asked of the main process, as [name, ...arguments]. */
  calls(): Promise<unknown[][]>
}

/** An editor in a page for all tests of a file: `const bench = editorBench()`. */
export function editorBench(): EditorBench {
  const shown = testPage()
  beforeAll(() => shown.open('editor-bench'))
  return {
    get page() {
      return shown.page
    },
    async open(text, parts) {
      const cursor = text.indexOf('|')
      const doc = cursor < 0 ? text : text.slice(0, cursor) + text.slice(cursor + 1)
      await shown.page.evaluate(
        async ({ doc, parts, cursor }) => {
          await window.bench.open(doc, parts, Math.max(cursor, 0))
          if (cursor < 0) return
          window.bench.view.focus()
          // The editor tells its extensions a little later.
          await new Promise((resolve) => setTimeout(resolve, 30))
        },
        { doc, parts, cursor },
      )
    },
    text: () =>
      shown.page.evaluate(() => {
        const { state } = window.bench.view
        const { from, to, empty } = state.selection.main
        const [before, inside, after] = [state.sliceDoc(0, from), state.sliceDoc(from, to), state.sliceDoc(to)]
        return empty ? `${before}|${after}` : `${before}<${inside}>${after}`
      }),
    html: (selector) =>
      shown.page.evaluate(
        (selector) =>
          [...window.bench.view.dom.querySelectorAll(selector)].map((element) =>
            element.outerHTML.replace(
              / (?:contenteditable="false"|dir="auto")|<img class="cm-widgetBuffer"[^>]*>/g,
              '',
            ),
          ),
        selector,
      ),
    run: (work, given) => shown.page.evaluate(`(${work})(window.bench.view, ${JSON.stringify(given)})`),
    calls: () => shown.page.evaluate(() => window.bench.calls),
  }
}
