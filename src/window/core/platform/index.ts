export { bindPort } from './bind-port.ts'
export { canReadClipboard, copyToClipboard, readClipboard } from './clipboard.ts'
export {
  filterCommandsByCapability,
  getPlatformCapabilities,
  type PlatformCapabilities,
  type PlatformCapability,
} from './platform-capabilities.ts'
export { imageServiceInstance } from './image-service.ts'
export { getPlatformPort, resolvePort, type PortOptions } from './platform-ports.ts'
export {
  getNativePlatformName,
  getNativePlugin,
  hapticLight,
  hapticMedium,
  isMacPlatform,
  isNativeMobile,
  modKeyLabel,
  type PhoneRuntime,
} from './platform.ts'
export {
  createShellController,
  getShellPort,
  shellController,
  type ShellController,
  type ShellPort,
} from './shell-controller.ts'
export { getVoicePort, type VoicePort } from './voice-port.ts'
export { localTextStorage, type TextStorage } from './text-storage.ts'
