export { startWindow } from './boot/start-window.tsx'
