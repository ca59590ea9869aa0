export {
  getNativePlatformName,
  getNativePlugin,
  hapticLight,
  isMacPlatform,
  isNativeMobile,
  modKeyLabel,
  type PhoneRuntime,
} from './platform.ts'
export { getPlatformPort, resolvePort, type PortOptions } from './platform-ports.ts'
