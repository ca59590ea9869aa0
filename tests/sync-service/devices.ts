import { join } from 'node:path'
import { findBrowser } from '#desktop/windows/browser.ts'
import { Driver, type DriverOptions } from '../driver.ts'
import { tempFolder } from '../temp-folder.ts'
import { startKeyring } from './keyring.ts'
import { startSyncService } from './service.ts'

/** A sync service, and as many running programs on it as a test wants: each has a data folder and a vault of its own. */
export async function startDevices() {
  const folder = tempFolder()
  const service = await startSyncService(join(folder, 'service'))
  const keyring = await startKeyring(join(folder, 'keyring'))
  const environment = { ...service.environment(findBrowser()!), ...keyring.environment }
  const devices: Driver[] = []
  return {
    service,
    async start(options: DriverOptions = {}): Promise<Driver> {
      const device = await Driver.start({
        ...options,
        environment: { ...environment, ...options.environment },
      })
      devices.push(device)
      return device
    },
    async close() {
      await Promise.all(devices.map((device) => device.close()))
      keyring.stop()
      await service.stop()
    },
  }
}

export type Devices = Awaited<ReturnType<typeof startDevices>>
