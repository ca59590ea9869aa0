export { registerCollectionsIpc } from './channels.ts'
