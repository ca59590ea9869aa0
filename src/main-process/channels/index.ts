export {
  bytesSchema,
  handleChecked,
  logIpcValidationRejection,
  nonEmptyStringSchema,
  nonEmptyText,
  parseIpcInput,
} from './check-input.ts'
export { createChannels } from './create-channels.ts'
export type { BridgeServices, Channels } from './create-channels.ts'
export { tellProgress } from './tell-progress.ts'
export type { ChannelRegistry, Page, Pages, WindowMode } from './types.ts'
