export { moodEmojiOf } from './mood-options.ts'
