export { registerConnectorIpc } from './channels.ts'
