export { registerAiIpc } from './channels.ts'
