import { expect, test } from 'vitest'
import { collectNoteTags } from './note-tags.ts'

test.each([
  ['#Bücher and #مشروع/٢ at home', ['bücher', 'مشروع/٢']],
  ['#Garden and #garden, #2026, a#b and #home/roof-1', ['garden', 'home/roof-1']],
  ['#שָׁלוֹם and #کتاب\u200cها', ['שָׁלוֹם', 'کتاب\u200cها']],
  ["---\ntitle: x\ntags: [One, 'two']\n---\n", ['one', 'two']],
  ['---\ntags:\n- First # mine\n- "#second"\n\ntag: #third, "a b"\n---\n', ['third', 'a b', 'first', 'second']],
  ['---\ntags: [\n  first,\n  second\n]\ntitle: x\n---\n', ['first', 'second']],
  ['---\ntags: [first, second\ntitle: x\n---\n', ['first', 'second']],
  ['---\ntags: never\nno end', []],
  ['---\ntags: [Été, "b", Dad, 2024]\n---\n#b #c-1, a#d #1st #fff', ['été', 'b', 'dad', '2024', 'c-1']],
])('%j has the tags %j', (text, tags) => expect(collectNoteTags(text)).toEqual(tags))
