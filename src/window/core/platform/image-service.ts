import type { AppBridge } from '#shared/channels/index.ts'
import { findAppBridge } from '../runtime/bridge.ts'
import { bindPort } from './bind-port.ts'
import { getPlatformPort } from './platform-ports.ts'

/** What the platform does for pictures. Any member may be missing; the desktop shows files by their address. */
export type MediaPort = Partial<Pick<AppBridge, 'chooseImage' | 'chooseImageForNote' | 'saveImage'>> & {
  readFileAsDataUrl?(path: string): Promise<string | null>
}

const getMediaPort = (): MediaPort => getPlatformPort<MediaPort>('media') ?? findAppBridge() ?? {}

const failed = (error: string) => ({ success: false, error }) as const

/** Pictures that the user chooses or drops become files of the vault. */
const imageService = {
  chooseDashboardCover: async (port: MediaPort) => (await port.chooseImage?.()) ?? failed('Image picker unavailable'),
  chooseForNote: async (port: MediaPort, notePath?: string) =>
    (await port.chooseImageForNote?.(notePath)) ?? failed('Image picker unavailable'),
  save: async (port: MediaPort, bytes: Uint8Array | ArrayBuffer, originalName: string, notePath?: string) =>
    (await port.saveImage?.(bytes, originalName, notePath)) ?? failed('Image save unavailable'),
  readAsDataUrl: async (port: MediaPort, path: string) => (await port.readFileAsDataUrl?.(path)) ?? null,
}

export const imageServiceInstance = bindPort(imageService, getMediaPort)
