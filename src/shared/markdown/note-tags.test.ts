import { expect, test } from 'vitest'
import { collectNoteTags } from './note-tags.ts'

test.each([
  ['#Bücher and #مشروع/٢ at home', ['bücher', 'مشروع/٢']],
  ['---\ntags: [Été, "b"]\n---\n#b #c-1, a#d #1st #fff', ['été', 'b', 'c-1']],
])('%j has the tags %j', (text, tags) => expect(collectNoteTags(text)).toEqual(tags))
