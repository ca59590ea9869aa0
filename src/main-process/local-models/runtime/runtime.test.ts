import { createHash } from 'node:crypto'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { gzipSync } from 'node:zlib'
import { expect, onTestFinished, test, vi } from 'vitest'
import { tempFolder } from '#tests/temp-folder.ts'
import { programFolder } from '../../folders.ts'
import { LocalRuntimeInstaller, pickGpuRuntime } from './installer.ts'
import { LOCAL_RUNTIME_VARIANTS, type LocalRuntimeManifest, parseLocalRuntimeManifest } from './manifest.ts'

const digestOf = (bytes: Buffer) => createHash('sha256').update(bytes).digest('hex')

const describe = (path: string, content: Buffer) => ({
  path,
  bytes: content.length,
  sha256: digestOf(content),
  downloadBytes: gzipSync(content).length,
  downloadSha256: digestOf(gzipSync(content)),
})

// Numbers that gzip can't shorten much, so that a download can be cut in the middle.
const library = Buffer.from(Float64Array.from({ length: 20_000 }, (_, at) => Math.sin(at)).buffer)
const license = Buffer.from('Free for all.')
const contents: Record<string, Buffer> = { 'bins/llama.dll': library, LICENSE: license }
const files = Object.entries(contents).map(([path, content]) => describe(path, content))
const packages = LOCAL_RUNTIME_VARIANTS.map((name) => ({ name, files }))
const manifest = {
  schemaVersion: 1,
  platform: 'win32',
  arch: 'x64',
  version: '3.21.1',
  id: 'a'.repeat(64),
  packages,
}

const withFile = (change: object) => ({
  ...manifest,
  packages: [{ name: 'win-x64-cuda', files: [{ ...files[0], ...change }] }, ...packages.slice(1)],
})

test('the manifest that Yorv comes with is sound, and fits the engine', () => {
  const read = (name: string) => JSON.parse(readFileSync(join(programFolder(), 'assets', name), 'utf8'))
  const { version } = parseLocalRuntimeManifest(read('local-runtime-manifest.json'))
  expect(read('suggestion-engine/package.json').dependencies['node-llama-cpp']).toBe(version)
})

test.each<[string, object, string | null]>([
  ['a sound one', manifest, null],
  ['two packages', { ...manifest, packages: packages.slice(1) }, 'manifest'],
  ['another system', { ...manifest, platform: 'linux' }, 'manifest'],
  ['a package twice', { ...manifest, packages: [packages[0], packages[0], packages[1]] }, 'package'],
  ['a path out of the folder', withFile({ path: 'bins/../../x.dll' }), 'file'],
  ['a program', withFile({ path: 'bins/setup.EXE' }), 'file'],
  ['a script', withFile({ path: 'bins/index.mjs' }), 'file'],
  ['a file beside the libraries', withFile({ path: 'llama.dll' }), 'file'],
  ['a file without size', withFile({ bytes: 0 }), 'file'],
])('a manifest with %s', (_what, value, fault) => {
  const parse = () => parseLocalRuntimeManifest(value)
  if (fault) expect(parse).toThrow(`Invalid local runtime ${fault}`)
  else expect(parse()).toBe(value)
})

test.each([
  [[0x8086, 0x10de], 'cuda'],
  [[0x8086], 'vulkan'],
  [[0x1002], 'vulkan'],
  [[1], null],
  [[], null],
])('graphics cards %j run on %s', (vendors, backend) => {
  expect(pickGpuRuntime(vendors.map((vendorId) => ({ vendorId })))).toBe(backend)
})

test('a download is checked, and goes on where it was paused', async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  const requests: string[] = []
  let behaviour: 'cut' | 'wrong range' | 'larger' | 'right' = 'cut'
  const server = createServer((request, response) => {
    const path = request.url!.split(`/${manifest.id}/win-x64-vulkan/`)[1]!.replace(/\.gz$/, '')
    const whole = gzipSync(contents[path]!)
    const { range } = request.headers
    requests.push(`${path} ${range ?? 'all'}`)
    const from = Number(/\d+/.exec(range ?? '0'))
    if (behaviour === 'cut') return response.writeHead(200).write(whole.subarray(0, 1000))
    const shown = behaviour === 'wrong range' ? 0 : from
    const headers = { 'content-range': `bytes ${shown}-${whole.length - 1}/${whole.length}` }
    response.writeHead(from ? 206 : 200, from ? headers : {})
    response.end(behaviour === 'larger' ? Buffer.alloc(1_000_000) : whole.subarray(from))
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const cacheRoot = tempFolder()
  const create = () =>
    new LocalRuntimeInstaller({
      manifest: manifest as LocalRuntimeManifest,
      cacheRoot,
      backend: 'vulkan',
      source: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    })
  const installer = create()
  onTestFinished(() => {
    server.closeAllConnections()
    server.close()
  })
  const partial = join(`${installer.directory}.partial`, 'win-x64-vulkan/bins/llama.dll.gz.partial')
  const failed = 'Hardware support could not be installed. CPU suggestions remain available.'

  const paused = installer.install((progress) => progress.received && void installer.cancel())
  await expect(installer.install(vi.fn())).rejects.toThrow('already downloading')
  await expect(paused).rejects.toThrow('Download paused. You can resume it below.')
  expect(await installer.status()).toMatchObject({ state: 'not-downloaded', error: expect.stringContaining('paused') })
  writeFileSync(partial, gzipSync(library).subarray(0, 1000))
  behaviour = 'wrong range'
  await expect(installer.install(vi.fn())).rejects.toThrow(failed)
  behaviour = 'larger'
  await expect(installer.install(vi.fn())).rejects.toThrow(failed)
  expect(await installer.configuration()).toEqual({ gpu: false })

  behaviour = 'right'
  writeFileSync(partial, gzipSync(library).subarray(0, 1000))
  const onProgress = vi.fn()
  await installer.install(onProgress)
  expect(onProgress).toHaveBeenLastCalledWith(expect.objectContaining({ percent: 100 }))
  expect(requests.slice(-2)).toEqual(['bins/llama.dll bytes=1000-', 'LICENSE all'])
  const bins = join(installer.directory, 'win-x64-vulkan/bins')
  const ready = { gpu: 'vulkan', version: '3.21.1', packages: { 'win-x64-vulkan': bins } }
  expect(await create().configuration()).toEqual(ready)
  expect(readFileSync(join(bins, 'llama.dll')).equals(library)).toBe(true)
  expect(existsSync(partial)).toBe(false)

  writeFileSync(join(bins, 'llama.dll'), Buffer.alloc(library.length))
  expect(await create().configuration()).toEqual({ gpu: false })
})
