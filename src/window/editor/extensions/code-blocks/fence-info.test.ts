import { expect, test } from 'vitest'
import { parseCodeFenceInfo } from './fence-info.ts'

const plain = { language: '', title: null, lineNumbers: false, startLine: 1 }

test.each([
  ['', {}],
  [
    'python title="my file.py" linenos start=10',
    { language: 'python', title: 'my file.py', lineNumbers: true, startLine: 10 },
  ],
  ['{.js}', { language: '.js' }],
  ["{ ts file='a.ts' LineNumbers=false }", { language: 'ts', title: 'a.ts' }],
  ['"my lang" other start=0 linenos=1', { language: '"my lang"', lineNumbers: true }],
])('%j', (info, expected) => expect(parseCodeFenceInfo(info)).toEqual({ ...plain, ...expected }))
