export const LOCAL_RUNTIME_VARIANTS = ['win-x64-cuda', 'win-x64-cuda-ext', 'win-x64-vulkan'] as const

export interface RuntimeFile {
  path: string
  bytes: number
  sha256: string
  /** The size of the download, which is compressed with gzip. */
  downloadBytes: number
  downloadSha256: string
}

export interface RuntimePackage {
  name: (typeof LOCAL_RUNTIME_VARIANTS)[number]
  files: RuntimeFile[]
}

export interface LocalRuntimeManifest {
  version: string
  id: string
  packages: RuntimePackage[]
}

type Fields = Partial<Record<string, unknown>>

const isObject = (value: unknown): value is Fields => typeof value === 'object' && value !== null
const isDigest = (value: unknown) => typeof value === 'string' && /^[0-9a-f]{64}$/.test(value)
const isSize = (value: unknown, most: number) => Number.isInteger(value) && Number(value) >= 1 && Number(value) <= most

function isPath(path: unknown): path is string {
  if (typeof path !== 'string' || !/^[\w./-]+$/.test(path)) return false
  if (path.split('/').some((segment) => ['', '.', '..'].includes(segment))) return false
  // Libraries only: nothing that Windows or Node.js would run by itself.
  if (/\.(exe|bat|cmd|ps1|[cm]?[jt]s)$/i.test(path)) return false
  return path.startsWith('bins/') || /^licen[cs]e(\.|$)/i.test(path)
}

const isFile = (file: unknown) =>
  isObject(file) &&
  isPath(file.path) &&
  isDigest(file.sha256) &&
  isDigest(file.downloadSha256) &&
  isSize(file.bytes, 2_000_000_000) &&
  isSize(file.downloadBytes, 1_000_000_000)

const hasTwice = (values: unknown[]) => new Set(values).size < values.length

function checkPackage(value: unknown): void {
  const { name, files } = isObject(value) ? value : {}
  const isKnown = LOCAL_RUNTIME_VARIANTS.some((variant) => variant === name)
  if (!isKnown || !Array.isArray(files) || files.length < 1 || files.length > 200)
    throw new Error('Invalid local runtime package')
  if (!files.every(isFile) || hasTwice(files.map(({ path }: RuntimeFile) => path)))
    throw new Error('Invalid local runtime file')
}

/** The list of what can be downloaded to run models on a graphics card. Throws when it is not a sound one. */
export function parseLocalRuntimeManifest(value: unknown): LocalRuntimeManifest {
  const { schemaVersion, platform, arch, version, id, packages } = isObject(value) ? value : {}
  const isSound =
    schemaVersion === 1 &&
    platform === 'win32' &&
    arch === 'x64' &&
    typeof version === 'string' &&
    /^\d+\.\d+\.\d+$/.test(version) &&
    isDigest(id) &&
    Array.isArray(packages) &&
    packages.length === LOCAL_RUNTIME_VARIANTS.length
  if (!isSound) throw new Error('Invalid local runtime manifest')
  packages.forEach(checkPackage)
  if (hasTwice(packages.map(({ name }: RuntimePackage) => name))) throw new Error('Invalid local runtime package')
  return value as LocalRuntimeManifest
}
