export { registerAskBrainIpc, type AskBrainGiven } from './channels.ts'
