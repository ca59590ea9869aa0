import type { SettingsMap } from '#shared/settings/index.ts'

export interface AmbientCaptureSettings {
  url: boolean
  pdf: boolean
  image: boolean
  code: boolean
  text: boolean
  /** The length of a text without the spaces around it. */
  minTextChars: number
  maxTextChars: number
}

export const AMBIENT_CAPTURE_DEFAULTS: AmbientCaptureSettings = {
  url: true,
  image: true,
  pdf: true,
  text: true,
  code: true,
  minTextChars: 24,
  maxTextChars: 16_000,
}

const STORED = 'yorv.inbox.ambientCapture.settings.v1'
const SWITCHES = ['url', 'image', 'pdf', 'text', 'code'] as const
const LIMITS = ['minTextChars', 'maxTextChars'] as const

function readStored(getStorage: () => Pick<Storage, 'getItem'>): Record<string, unknown> {
  try {
    const stored: unknown = JSON.parse(getStorage().getItem(STORED) || '{}')
    return stored && typeof stored === 'object' ? { ...stored } : {}
  } catch {
    return {}
  }
}

export function readAmbientCaptureSettings(
  settings: Partial<SettingsMap>,
  getStorage: () => Pick<Storage, 'getItem'> = () => localStorage,
): AmbientCaptureSettings {
  const stored = readStored(getStorage)
  const read = { ...AMBIENT_CAPTURE_DEFAULTS }
  for (const name of SWITCHES) {
    const value = settings[`inbox.ambientCapture.${name}`] ?? stored[name]
    if (typeof value === 'boolean') read[name] = value
  }
  for (const name of LIMITS) {
    const value = stored[name]
    if (typeof value === 'number' && Number.isFinite(value) && value > 0) read[name] = value
  }
  return read
}
