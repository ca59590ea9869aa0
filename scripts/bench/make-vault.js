import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

/** The same numbers on every machine. */
function createRandom(seed) {
  let state = seed
  return () => {
    state = (state + 0x6d2b79f5) | 0
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state)
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 4294967296
  }
}

const SYLLABLES = 'ba ce di fo gu ha je ki lo mu na pe qui ro su ta ve wi xo yu zan bel cor dim fen gar hol'.split(' ')

function createWords(count, random) {
  const words = new Set()
  while (words.size < count) {
    let word = ''
    for (let length = 1 + Math.floor(random() * 4); length > 0; length--) {
      word += SYLLABLES[Math.floor(random() * SYLLABLES.length)]
    }
    words.add(word)
  }
  return [...words]
}

/** Words as common as in real texts: few make up half of it, most are rare. */
export const WORDS = createWords(20_000, createRandom(1))
const TAGS = createWords(200, createRandom(2))

/** Writes notes of about 350 words with links, tags and tasks, 100 to a folder, and gives their paths. */
export function makeVault(root, count) {
  const random = createRandom(3)
  const anyOf = (list) => list[Math.floor(list.length * random() ** 4)]
  const paths = []
  for (let number = 0; number < count; number++) {
    const folder = join(root, `Folder ${Math.floor(number / 100)}`)
    if (number % 100 === 0) mkdirSync(folder, { recursive: true })
    const lines = ['---', `tags: [${anyOf(TAGS)}, ${anyOf(TAGS)}]`, '---', `# ${anyOf(WORDS)} ${anyOf(WORDS)}`]
    for (let paragraph = 0; paragraph < 6; paragraph++) {
      let text = ''
      for (let word = 0; word < 55; word++) text += `${anyOf(WORDS)} `
      lines.push('', `${text}[[Note ${Math.floor(random() * count)}]] #${anyOf(TAGS)}`)
    }
    lines.push(
      '',
      '## Next',
      `- [ ] ${anyOf(WORDS)} ${anyOf(WORDS)} 📅 2030-05-01`,
      `- [x] ${anyOf(WORDS)} ${anyOf(WORDS)}`,
      '',
    )
    const path = join(folder, `Note ${number}.md`)
    writeFileSync(path, lines.join('\n'))
    paths.push(path)
  }
  return paths
}
