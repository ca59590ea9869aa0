import { expect, test } from 'vitest'
import { picturePlacesFrom } from './picture-places.ts'

test.each([
  ['a.png', 'Trips/2024', ['a.png', 'Trips/2024/a.png']],
  ['a.png', '', ['a.png']],
  ['../img/my%20pic.png', 'Trips/100%', ['Trips/img/my%20pic.png']],
  ['./a.png', 'Trips/100%', ['Trips/100%25/a.png']],
  ['../../a.png', 'Trips', []],
  ['/a.png', 'Trips', ['a.png']],
])('%j in a note of %j', (url, folder, places) =>
  expect(picturePlacesFrom(folder, url)).toEqual(places.map((place) => `yorv-asset://vault/${place}`)),
)

test('an address of the web stays as it is', () =>
  expect(picturePlacesFrom('Trips', 'https://example.org/../a.png')).toEqual(['https://example.org/../a.png']))
