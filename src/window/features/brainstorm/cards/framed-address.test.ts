import { expect, test } from 'vitest'
import { framedAddress } from './framed-address.ts'

test.each([
  ['https://felt.example/a?b#c', 'https://felt.example/a?b#c'],
  ['http://felt.example', 'http://felt.example/'],
  ['http://yorv.localhost/', null],
  ['http://YORV.localhost.:4100/vault/a.md', null],
  ['https://user@yorv.localhost/', null],
  ['file:///etc/passwd', null],
  ['javascript:alert(1)', null],
  ['data:text/html,hi', null],
  ['/enter', null],
])('%s in a frame', (address, expected) => expect(framedAddress(address, 'yorv.localhost')).toBe(expected))
