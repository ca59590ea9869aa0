const word = /[\p{L}\p{N}][\p{L}\p{M}\p{N}]*(?:['’.,_-][\p{L}\p{M}\p{N}]+)*/gu

export function countText(text: string): { words: number; characters: number } {
  let words = 0
  word.lastIndex = 0
  while (word.exec(text)) words++
  return { words, characters: text.length }
}
