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
export { getPlatformPort, resolvePort, type PortOptions } from './platform-ports.ts'
