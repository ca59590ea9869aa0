import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { serviceAddresses } from '../../service-addresses.ts'
import { LocalRuntimeInstaller, pickGpuRuntime } from './installer.ts'
import { parseLocalRuntimeManifest } from './manifest.ts'

export type { LocalRuntimeInstaller, RuntimeConfiguration, RuntimeProgress } from './installer.ts'

/** Returns the graphics cards that Windows lists. Their ids contain the vendor, as in PCI\VEN_10DE&DEV_2684. */
async function listGraphicsCards(): Promise<{ vendorId: number }[]> {
  const command = '(Get-CimInstance Win32_VideoController).PNPDeviceID'
  const { stdout } = await promisify(execFile)('powershell.exe', ['-NoProfile', '-Command', command])
  return [...stdout.matchAll(/VEN_([0-9A-F]{4})/gi)].map(([, vendor]) => ({ vendorId: parseInt(vendor!, 16) }))
}

/**
 * Installs libraries for graphics cards, which exist only for Windows. On other systems, and after any failure,
 * suggestions run on the CPU.
 */
export function createGetLocalRuntimeInstaller(programFolder: string, dataFolder: string) {
  async function create(): Promise<LocalRuntimeInstaller | null> {
    const { downloads } = serviceAddresses()
    if (process.platform !== 'win32' || process.arch !== 'x64' || !downloads) return null
    const text = readFileSync(join(programFolder, 'assets/local-runtime-manifest.json'), 'utf8')
    return new LocalRuntimeInstaller({
      manifest: parseLocalRuntimeManifest(JSON.parse(text)),
      cacheRoot: join(dataFolder, 'local-runtimes'),
      backend: pickGpuRuntime(await listGraphicsCards()),
      source: `${downloads}/yorv/runtimes/node-llama-cpp`,
    })
  }
  let installer: Promise<LocalRuntimeInstaller | null> | undefined
  return () => (installer ??= create().catch(() => null))
}
