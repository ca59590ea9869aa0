export { bindPort } from './bind-port.ts'
export { canReadClipboard, copyToClipboard, onClipboardUse, readClipboard } from './clipboard.ts'
export { filterCommandsByCapability, getPlatformCapabilities } from './platform-capabilities.ts'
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
} from './platform.ts'
export { getShellPort, shellController } from './shell-controller.ts'
export { getVoicePort, type VoicePort } from './voice-port.ts'
export { localTextStorage, type TextStorage } from './text-storage.ts'
