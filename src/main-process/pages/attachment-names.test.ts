import { expect, test } from 'vitest'
import { attachmentFolderFor, sanitizeImageFilename } from './attachment-names.ts'

test.each([
  ['Screen Shot 2024 (1)!.PNG', 'Screen-Shot-2024-1.png'],
  ['???.jpg', 'image.jpg'],
  ['../../etc/x.png', 'x.png'],
  ['C:\\pictures\\ä - b.jpeg', '-b.jpeg'],
  ['..', 'image'],
  ['x.p"n\ng', 'x.png'],
  [`${'a'.repeat(200)}.gif`, `${'a'.repeat(100)}.gif`],
])('an image called %j is saved as %s', (name, saved) => {
  expect(sanitizeImageFilename(name)).toBe(saved)
})

test.each<[string, ...Parameters<typeof attachmentFolderFor>]>([
  ['/v/a', '/v', 'same', '/v/a/n.md'],
  ['/v/a/assets', '/v', 'subfolder', '/v/a/n.md', ''],
  ['/v/a/img', '/v', 'subfolder', '/v/a/n.md', 'img'],
  ['/v/attachments', '/v', 'vault', '/v/a/n.md'],
  ['/v/attachments', '/v', 'same', null],
  ['C:\\v\\attachments', 'C:\\v', undefined],
  ['/n.md', '/v', 'same', '/n.md'],
])('%s', (folder, ...given) => {
  expect(attachmentFolderFor(...given)).toBe(folder)
})
