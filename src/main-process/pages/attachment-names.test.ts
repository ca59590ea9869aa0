import { expect, test } from 'vitest'
import { sanitizeImageFilename } from './attachment-names.ts'

test.each([
  ['Screen Shot 2024 (1)!.PNG', 'Screen-Shot-2024-1.png'],
  ['???.jpg', 'image.jpg'],
  ['../../etc/x.png', 'x.png'],
  ['C:\\pictures\\ä - b.jpeg', 'ä-b.jpeg'],
  ['عقد.pdf', 'عقد.pdf'],
  ['Отчёт за «май».PDF', 'Отчёт-за-май.pdf'],
  ['हिन्दी.png', 'हिन्दी.png'],
  ['..', 'image'],
  ['x.p"n\ng', 'x.png'],
  [`${'a'.repeat(200)}.gif`, `${'a'.repeat(100)}.gif`],
  [`${'語'.repeat(85)}.gif`, `${'語'.repeat(73)}.gif`],
])('an image called %j is saved as %s', (name, saved) => {
  expect(sanitizeImageFilename(name)).toBe(saved)
})
