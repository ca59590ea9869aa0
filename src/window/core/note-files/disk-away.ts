import { findAppBridge } from '../runtime/bridge.ts'

/** Whether a missing file was not deleted, but is on a disk that was taken out. */
export const isDiskAway = async (path: string): Promise<boolean> => (await findAppBridge()?.isDiskAway?.(path)) ?? false
