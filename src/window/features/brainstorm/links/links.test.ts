import { expect, test } from 'vitest'
import { nodeFromPath, toAssetUrl } from './file-cards.ts'
import { extractUrls, linkNodeFromUrl, youtubeEmbedUrl } from './link-cards.ts'

test('addresses are found once, without the marks of their sentence', () => {
  const text = 'See (https://a.org/x?y=1). And HTTP://b.org/, <https://a.org/x?y=1> "https://c.org/d"'
  expect(extractUrls(text)).toEqual(['https://a.org/x?y=1', 'HTTP://b.org/', 'https://c.org/d'])
})

test.each([
  ['https://youtu.be/abcdefgh?t=1m30s', 'abcdefgh?rel=0&modestbranding=1&start=90'],
  ['https://www.youtube.com/shorts/abcdefgh?t=0', 'abcdefgh?rel=0&modestbranding=1'],
  ['https://m.youtube.com/watch?v=abcdefgh&start=123', 'abcdefgh?rel=0&modestbranding=1&start=123'],
  ['https://www.youtube.com/watch?v=abc', undefined],
  ['https://example.org/watch?v=abcdefgh', undefined],
])('the video of %s', (address, embedded) => {
  expect(youtubeEmbedUrl(address)?.split('/embed/')[1]).toBe(embedded)
})

test('links and files become cards', () => {
  expect(linkNodeFromUrl('https://www.example.org/a', 1, 2)).toEqual({
    type: 'link',
    title: 'example.org',
    ref: { url: 'https://www.example.org/a' },
    x: 1,
    y: 2,
    width: 520,
    height: 340,
  })
  const cards = ['/v/Plan.md', '/v/photo.PNG', '/v/clip.M4A', '/v/a.excalidraw.md', '/v/b.pdf', 'https://a.org/b'].map(
    (path) => nodeFromPath(path, 0, 0, '/v'),
  )
  expect(cards.map(({ type, title }) => `${type} ${title}`)).toEqual([
    'note Plan',
    'image photo.PNG',
    'voice clip.M4A',
    'excalidraw a',
    'note b.pdf',
    'link b',
  ])
  expect(toAssetUrl('/v/Images/my pic #1.png', '/v')).toBe('yorv-asset://vault/Images/my%20pic%20%231.png')
})
