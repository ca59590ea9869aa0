import { expect, test } from 'vitest'
import { attachmentFolderFor } from './attachment-folder.ts'

test.each<[string, ...Parameters<typeof attachmentFolderFor>]>([
  ['/v/a', '/v', 'same', '/v/a/n.md'],
  ['/v/a/assets', '/v', 'subfolder', '/v/a/n.md', ''],
  ['/v/a/img', '/v', 'subfolder', '/v/a/n.md', 'img'],
  ['/v/a/img/2026', '/v', 'subfolder', '/v/a/n.md', '.\\img\\2026/'],
  ['/v/img', '/v', 'subfolder', '/v/a/n.md', '../img'],
  ['/v/attachments', '/v', 'subfolder', '/v/n.md', '../img'],
  ['C:\\v\\a\\img', 'C:\\v', 'subfolder', 'C:\\v\\a\\n.md', 'img'],
  ['/v/attachments', '/v', 'vault', '/v/a/n.md'],
  ['/v/attachments', '/v', 'same', null],
  ['C:\\v\\attachments', 'C:\\v', undefined],
  ['/n.md', '/v', 'same', '/n.md'],
])('%s', (folder, ...given) => {
  expect(attachmentFolderFor(...given)).toBe(folder)
})
