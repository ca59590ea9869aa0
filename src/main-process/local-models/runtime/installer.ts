import { createReadStream, createWriteStream } from 'node:fs'
import { mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { createGunzip } from 'node:zlib'
import type { HardwareSupportStatus } from '#shared/channels/local-models.ts'
import type { LocalRuntimeManifest, RuntimeFile, RuntimePackage } from './manifest.ts'
import { hasSize, isVerifiedFile, transferFile } from './transfer-file.ts'

export type RuntimeBackend = 'cuda' | 'vulkan'

/** What the model's process starts with: the graphics card and the folders with its libraries, or the CPU. */
export type RuntimeConfiguration =
  | { gpu: false }
  | { gpu: RuntimeBackend; version: string; packages: Record<string, string> }

export interface RuntimeProgress {
  file: string
  received: number
  total: number
  percent: number
}
type OnProgress = (progress: RuntimeProgress) => void

export interface LocalRuntimeOptions {
  manifest: LocalRuntimeManifest
  cacheRoot: string
  backend: RuntimeBackend | null
  /** The folder at the download service that holds all versions. */
  source: string
}

const LONGEST_DOWNLOAD_MS = 600_000
const PACKAGES: Record<RuntimeBackend, RuntimePackage['name'][]> = {
  cuda: ['win-x64-cuda', 'win-x64-cuda-ext'],
  vulkan: ['win-x64-vulkan'],
}

const VENDORS: [number, RuntimeBackend][] = [
  [0x10de, 'cuda'],
  [0x1002, 'vulkan'],
  [0x8086, 'vulkan'],
]

export const pickGpuRuntime = (devices: { vendorId: number }[]): RuntimeBackend | null =>
  VENDORS.find(([vendor]) => devices.some(({ vendorId }) => vendorId === vendor))?.[1] ?? null

async function unpack(packed: string, target: string, { bytes, sha256 }: RuntimeFile, signal: AbortSignal) {
  const unpacking = `${target}.unpacking`
  async function* count(pieces: AsyncIterable<Buffer>) {
    let size = 0
    for await (const piece of pieces) {
      size += piece.length
      if (size > bytes) throw new Error('Runtime file exceeds its verified size')
      yield piece
    }
  }
  try {
    await pipeline(createReadStream(packed), createGunzip(), count, createWriteStream(unpacking), { signal })
    if (!(await isVerifiedFile(unpacking, bytes, sha256, signal))) throw new Error('Runtime integrity check failed')
    await rm(target, { force: true })
    await rename(unpacking, target)
    await rm(packed)
  } finally {
    await rm(unpacking, { force: true })
  }
}

/** Libraries that let suggestions run on the graphics card. They are downloaded on request, and the CPU does without. */
export class LocalRuntimeInstaller {
  readonly backend: RuntimeBackend | null
  readonly packages: RuntimePackage[]
  readonly directory: string
  readonly #options: LocalRuntimeOptions
  #control: AbortController | null = null
  #pending: Promise<void> | null = null
  #error: string | undefined
  #isVerified = false

  constructor(options: LocalRuntimeOptions) {
    const { manifest, cacheRoot, backend } = options
    this.#options = options
    this.backend = backend
    this.packages = backend ? manifest.packages.filter(({ name }) => PACKAGES[backend].includes(name)) : []
    this.directory = join(cacheRoot, manifest.version, manifest.id, backend ?? 'cpu')
  }

  get #sizeBytes(): number {
    return this.packages.flatMap(({ files }) => files).reduce((sum, { downloadBytes }) => sum + downloadBytes, 0)
  }

  /** Whether all files are there; a deep look compares their contents, too. */
  async isComplete(deep: boolean): Promise<boolean> {
    if (!this.backend) return false
    try {
      const marker = JSON.parse(await readFile(join(this.directory, 'complete.json'), 'utf8')) as Record<
        string,
        unknown
      >
      if (marker.id !== this.#options.manifest.id || marker.backend !== this.backend) return false
    } catch {
      return false
    }
    for (const { name, files } of this.packages) {
      for (const { path, bytes, sha256 } of files) {
        const at = join(this.directory, name, path)
        if (!(deep ? await isVerifiedFile(at, bytes, sha256) : await hasSize(at, bytes))) return false
      }
    }
    return true
  }

  async configuration(): Promise<RuntimeConfiguration> {
    if (!this.backend) return { gpu: false }
    this.#isVerified ||= await this.isComplete(true)
    if (!this.#isVerified) return { gpu: false }
    const packages = this.packages.map(({ name }) => [name, join(this.directory, name, 'bins')])
    return { gpu: this.backend, version: this.#options.manifest.version, packages: Object.fromEntries(packages) }
  }

  async status(): Promise<HardwareSupportStatus> {
    const isReady = async () => (await this.configuration()).gpu !== false
    return {
      available: this.backend !== null,
      backend: this.backend,
      state: this.#pending ? 'downloading' : (await isReady()) ? 'ready' : 'not-downloaded',
      sizeBytes: this.#sizeBytes,
      ...(this.#error && { error: this.#error }),
    }
  }

  /** Throws with a message for the user. What has arrived stays for the next attempt. */
  async install(onProgress: OnProgress): Promise<void> {
    if (!this.backend) return
    if (this.#pending) throw new Error('Hardware support is already downloading')
    this.#error = undefined
    const control = new AbortController()
    this.#control = control
    this.#pending = this.#download(control.signal, onProgress)
    try {
      await this.#pending
    } catch (error) {
      console.warn('[Local runtime] Download failed:', error)
      this.#error = control.signal.aborted
        ? 'Download paused. You can resume it below.'
        : 'Hardware support could not be installed. CPU suggestions remain available.'
      throw new Error(this.#error, { cause: error })
    } finally {
      this.#pending = this.#control = null
    }
  }

  async cancel(): Promise<void> {
    this.#control?.abort()
    await this.#pending?.catch(() => {})
  }

  markUnavailable(): void {
    this.#error = 'Hardware acceleration could not start on this device. Using CPU suggestions.'
  }

  async #download(signal: AbortSignal, onProgress: OnProgress): Promise<void> {
    if (await this.isComplete(true)) {
      this.#isVerified = true
      return
    }
    this.#isVerified = false
    const { manifest, source } = this.#options
    const staging = `${this.directory}.partial`
    const total = this.#sizeBytes
    let done = 0
    const report = (received: number) => {
      const percent = Math.min(100, Math.round((received / total) * 100))
      onProgress({ file: 'Preparing faster local suggestions', received, total, percent })
    }
    await mkdir(staging, { recursive: true })
    for (const { name, files } of this.packages) {
      for (const file of files) {
        signal.throwIfAborted()
        const target = join(staging, name, file.path)
        if (!(await isVerifiedFile(target, file.bytes, file.sha256, signal))) {
          await mkdir(dirname(target), { recursive: true })
          const packed = `${target}.gz.partial`
          const address = `${source}/${manifest.version}/${manifest.id}/${name}/${file.path}.gz`
          await this.#downloadFile(address, file, packed, signal, (size) => report(done + size))
          await unpack(packed, target, file, signal)
        }
        done += file.downloadBytes
        report(done)
      }
    }
    signal.throwIfAborted()
    await writeFile(join(staging, 'complete.json'), JSON.stringify({ id: manifest.id, backend: this.backend }))
    await rm(this.directory, { recursive: true, force: true })
    await rename(staging, this.directory)
    this.#isVerified = true
  }

  async #downloadFile(...[address, file, target, signal, onBytes]: Parameters<typeof transferFile>): Promise<void> {
    const timeout = AbortSignal.timeout(LONGEST_DOWNLOAD_MS)
    try {
      await transferFile(address, file, target, AbortSignal.any([signal, timeout]), onBytes)
    } catch (error) {
      if (timeout.aborted && !signal.aborted) throw new Error('Runtime download timed out', { cause: error })
      throw error
    }
  }
}
