// Prepares what Windows machines with a graphics card download for local suggestions: the files that the download
// service offers (dist/local-runtime), and their list, which Yorv comes with. To be run when the engine's version changes.
import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join, relative } from 'node:path'
import { gzipSync } from 'node:zlib'

const root = dirname(import.meta.dirname)
const engine = JSON.parse(readFileSync(join(root, 'assets/suggestion-engine/package.json'), 'utf8'))
const version = engine.dependencies['node-llama-cpp']
const offered = join(root, 'dist/local-runtime/yorv/runtimes/node-llama-cpp', version)
const staging = join(offered, 'partial')
const folder = mkdtempSync(join(tmpdir(), 'local-runtime-'))

const digestOf = (bytes) => createHash('sha256').update(bytes).digest('hex')

/** The libraries and the licence; the scripts around them are not needed, nor what only a linker reads. */
const isWanted = (path) => (path.startsWith('bins/') && !path.endsWith('.lib')) || path === 'LICENSE'

function preparePackage(name) {
  const [{ filename }] = JSON.parse(
    execFileSync('npm', ['pack', '--json', `@node-llama-cpp/${name}@${version}`], { cwd: folder, encoding: 'utf8' }),
  )
  execFileSync('tar', ['-xzf', filename], { cwd: folder })
  const unpacked = join(folder, 'package')
  const files = readdirSync(unpacked, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => relative(unpacked, join(entry.parentPath, entry.name)))
    .filter(isWanted)
    .toSorted()
    .map((path) => {
      const bytes = readFileSync(join(unpacked, path))
      const packed = gzipSync(bytes, { level: 9 })
      const target = join(staging, name, `${path}.gz`)
      mkdirSync(dirname(target), { recursive: true })
      writeFileSync(target, packed)
      return {
        path,
        bytes: bytes.length,
        sha256: digestOf(bytes),
        downloadBytes: packed.length,
        downloadSha256: digestOf(packed),
      }
    })
  rmSync(unpacked, { recursive: true })
  return { name, files }
}

try {
  rmSync(offered, { recursive: true, force: true })
  const packages = ['win-x64-cuda', 'win-x64-cuda-ext', 'win-x64-vulkan'].map(preparePackage)
  const id = digestOf(JSON.stringify(packages))
  renameSync(staging, join(offered, id))
  const manifest = { schemaVersion: 1, version, platform: 'win32', arch: 'x64', id, packages }
  writeFileSync(join(root, 'assets/local-runtime-manifest.json'), `${JSON.stringify(manifest, null, 2)}\n`)
} finally {
  rmSync(folder, { recursive: true, force: true })
}
