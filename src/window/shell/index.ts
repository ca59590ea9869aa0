import './commands/index.ts'

export { startWindow } from './boot/start-window.tsx'
