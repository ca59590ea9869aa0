export { MoodEmoji } from './mood-emoji.tsx'
export { isMoodLevel } from './mood-options.ts'
