export { registerLocalModelHandlers } from './channels.ts'
