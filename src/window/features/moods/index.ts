export { MoodEmoji } from './mood-emoji.tsx'
export { isMoodLevel, moodHueOf } from './mood-options.ts'
