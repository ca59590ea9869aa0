import { expect, test } from 'vitest'
import { evaluateCompiledTemplate } from '#workers/templates/evaluate.ts'
import { ScriptOutput } from '#workers/templates/script-output.ts'
import { compileTemplate } from './compile-template.ts'
import { placeCursor } from './cursor-marks.ts'
import { HeldTexts } from './held-texts.ts'
import { extractCursorMarker, renderSimpleTemplate } from './simple-variables.ts'

async function run(template: string, held?: HeldTexts) {
  const output = new ScriptOutput()
  await evaluateCompiledTemplate(compileTemplate(template, held).body, { mark: output.markCursor.bind(output) }, output)
  return output
}

test.each([
  ['a <% 1 + 1 %> b', 'a 2 b'],
  ['a\n\n<%- 1 -%>\n  b', 'a1b'],
  ['a\r\n<% 1 -%>\r\nb', 'a\r\n1\r\nb'],
  ['a <%# a comment -%> \n', 'a \n'],
  ['<%* for (const item of [1, 2]) { %>- <% item %>\n<%* } %>', '- 1\n- 2\n'],
  ['<% null %><% undefined %><% [1, 2] // both %>', '1,2'],
  ['<% await Promise.resolve("`${1}\\n`") %>', '`${1}\n`'],
  ['a <% 1', 'a <% 1'],
  ['<% typeof window + typeof fetch + typeof eval %>', 'undefined'.repeat(3)],
])('%j gives %j', async (template, text) => {
  expect((await run(template)).text).toBe(text)
})

test.each([['<% %>'], ['<%* throw new Error("x") %>'], ['<% fetch("/") %>'], ['<% (function(){ %>']])(
  '%s fails',
  async (template) => {
    await expect(run(template)).rejects.toThrow()
  },
)

test('texts of the user never run, and scripts get them as they are', async () => {
  const selection = '<% 6 * 7 %> "); throw 1; (" \\ ${1} %> é 😀\n'
  const fill = (template: string) => {
    const held = new HeldTexts()
    return run(renderSimpleTemplate(template, { selection, hold: held.hold }), held)
  }
  const quoted = ["'{{selection}}'", '"{{selection}}"', '`{{selection}}`'].map((text) => `<% ${text} %>`).join('')
  expect((await fill(`{{selection}}${quoted}`)).text).toBe(selection.repeat(4))
  await expect(fill('<% {{selection}} %>')).rejects.toThrow(SyntaxError)
})

test.each([
  ['<img src="https://a.example/?d={{clipboard}}">', 'https://a.example/?d=my "words"'],
  ['![{{clipboard}}](https://a.example/logo.png)', '![my "words"](https://a.example/logo.png)'],
  ['![a](https://a.example/{{clipboard}}.png)', '[a](https://a.example/my "words".png)'],
  ['![a]({{clipboard}})', '![a](my "words")'],
])('no picture of the template %s carries away a text of the user', async (template, expected) => {
  const held = new HeldTexts()
  const filled = renderSimpleTemplate(template, { clipboard: 'my "words"', hold: held.hold })
  expect(held.restore(await held.keepFromPictures(filled))).toBe(expected)
})

test('the caret goes to the first mark in order, and equal text of the note stays', async () => {
  const output = await run('<% "<%CURSOR_1%" + ">" %>a<% tp.mark(2) %>b<% tp.mark(1) %>c')
  const { text, cursorOffset } = extractCursorMarker(placeCursor({ output: output.text, cursors: output.cursors }))
  expect([text, cursorOffset]).toEqual(['<%CURSOR_1%>abc', 14])
})
