/** What the phone shell places on the window. */
export interface PhoneRuntime {
  isNative(): boolean
  platformName(): string
  plugins: Record<string, object | undefined>
}

declare global {
  interface Window {
    phoneRuntime?: PhoneRuntime
  }
  interface Navigator {
    userAgentData?: { platform?: string }
  }
}

const phoneRuntime = () => {
  const runtime = typeof window === 'undefined' ? undefined : window.phoneRuntime
  return runtime?.isNative() ? runtime : undefined
}

export const isNativeMobile = (): boolean => phoneRuntime() !== undefined

export const getNativePlatformName = (): string => phoneRuntime()?.platformName() ?? 'web'

export const getNativePlugin = <Plugin extends object>(name: string): Plugin | undefined =>
  phoneRuntime()?.plugins[name] as Plugin | undefined

export function isMacPlatform(): boolean {
  if (typeof navigator === 'undefined') return false
  const hint = navigator.userAgentData?.platform
  if (hint) return hint === 'macOS'
  return [navigator.userAgent, navigator.platform].some((text) => text?.toUpperCase().includes('MAC'))
}

export const modKeyLabel = (): string => (isMacPlatform() ? '⌘' : 'Ctrl')

async function tap(style: 'LIGHT' | 'MEDIUM'): Promise<void> {
  try {
    await getNativePlugin<{ impact(options: { style: string }): Promise<void> }>('Haptics')?.impact({ style })
  } catch {
    // A missing vibration doesn't matter to the user.
  }
}

/** A light tap in the hand, on phones only. */
export const hapticLight = (): Promise<void> => tap('LIGHT')
export const hapticMedium = (): Promise<void> => tap('MEDIUM')
