// A plugin of the linter: which folder may import what.
import { dirname, join, relative } from 'node:path'
import { aliases } from './aliases.js'

const root = dirname(import.meta.dirname)

/** Packages that not every folder may use. All others are free. */
const packages = {
  native: /^(better-sqlite3|sqlite-vec|koffi|ws|x11|pngjs|hunspell-asm|onnxruntime-node|@napi-rs|@jellybrick)(\/|$)/,
  react: /^(react|react-dom|react-i18next|lucide-react|zustand)(\/|$)/,
  codemirror: /^@(codemirror\/|replit\/|lezer\/highlight$)/,
  /** It knows nothing of editors. */
  parser: /^@lezer\/(common|markdown)$/,
}

/** What each folder may import besides itself. A new folder needs a line here first. */
const allowed = {
  'src/shared': ['parser'],
  'src/bridge': ['src/shared'],
  'src/desktop': ['src/shared', 'native'],
  'src/main-process': ['src/shared', 'src/desktop', 'native'],
  'src/window/core': ['src/shared', 'react'],
  'src/window/settings': ['src/shared', 'src/window/core', 'react'],
  'src/window/shell': ['src/shared', 'src/window/core', 'src/window/settings', 'react'],
  'src/window/workers': ['src/shared'],
  'src/window/editor': [
    'src/shared',
    'src/window/core',
    'src/window/settings',
    'src/window/workers',
    'react',
    'codemirror',
    'parser',
  ],
  'src/window/sync': [
    'src/shared',
    'src/window/core',
    'src/window/settings',
    'src/window/workers',
    'src/window/editor',
    'react',
  ],
  'src/window/features': [
    'src/shared',
    'src/window/core',
    'src/window/settings',
    'src/window/editor',
    'src/window/workers',
    'src/window/sync',
    'src/window/features',
    'react',
  ],
  'src/window/gallery': ['src/shared', 'src/window/core', 'src/window/settings', 'src/window/shell', 'react'],
  'src/window/public': [],
  'src/window/main.tsx': ['src/window/core', 'src/window/shell', 'src/window/gallery'],
}

/**
 * Folders within a folder, from the bottom up: each may import those before it. Files beside them stand on top, unless
 * they are listed. A part of a folder may have its place before the rest. Tests may import all of them.
 */
const layers = {
  'src/window/core': [
    // The way to the main process, and helpers that know nothing of notes.
    'runtime',
    'platform',
    'telemetry',
    'lib',
    // The notes of the vault, and what the window has open.
    'note-files',
    'workspace',
    'search',
    'tags',
    'context',
    // What all screens are made of.
    'language',
    'focus',
    'registry',
    'settings',
    'dashboard',
    'ui',
    // Subjects that build on all this.
    'notes',
    'daily-notes',
    'markdown',
    'export',
    'drawings',
    'brainstorm',
    'collections',
    'kanban',
    'tasks',
    'planner',
    'new-items',
    'vault',
    'open-files',
    'ask-brain',
    'note-intelligence',
    'integrations',
    // Stands in for the main process in tests.
    'testing',
  ],
  'src/window/shell': [
    // The shell's state, and actions that many of its parts share.
    'shell-store.ts',
    'note-actions.ts',
    'protected-items',
    'file-actions.ts',
    'actions.ts',
    'parts',
    // The areas of the window, and what opens over them.
    'toolbox',
    'launcher',
    'router',
    'sidebar',
    'right-bar',
    'commands',
    'palette',
    'overlays',
    'events',
    'phone',
    // What puts them together, and starts the window.
    'frame',
    'boot',
  ],
  'src/window/sync': [
    'crypto',
    // How the window starts and follows the runs of the blob engine.
    'blob/count-text.ts',
    'blob/transport',
    'blob/runs',
    'blob/status',
    'account',
    'engine',
    'screens',
    // The screens of the blob engine.
    'blob',
  ],
  'src/main-process': [
    // What knows neither notes nor windows.
    'folders.ts',
    'service-addresses.ts',
    'fetch-service.ts',
    'downloads',
    'crypto',
    // Windows and the requests of their pages.
    'channels',
    'pages',
    'settings',
    'shell',
    'telemetry',
    // Notes: their files, their index, and what keeps the two in step.
    'vault',
    'database',
    'indexing',
    'watcher',
    'sync-host',
    'blob-sync',
    'runtime',
    // Subjects that build on all this.
    'url-metadata',
    'catalogue',
    'notices',
    'digest',
    'connectors',
    'ai',
    'attachments',
    'local-models',
    'automations',
    // The files that workers begin with, and the program itself.
    'processes',
    'start',
  ],
  'src/window/editor': [
    'dialect',
    'session',
    'extensions',
    'templates',
    'commands',
    'suggestions',
    'embeds',
    'selection',
    'vim',
    'screen',
    'panels',
    'tag-footer',
    'capture',
    'cards',
  ],
}

const folderOf = (path) => Object.keys(allowed).find((folder) => path === folder || path.startsWith(`${folder}/`))
const featureOf = (path) => /^src\/window\/features\/[^/]+\//.exec(path)?.[0]

/** The path from the root of the project, or null for a package. */
function pathOf(specifier, file) {
  if (specifier.startsWith('.')) return join(dirname(file), specifier)
  const [alias] = specifier.split('/', 1)
  return aliases[alias] ? relative(root, join(aliases[alias], specifier.slice(alias.length))) : null
}

/** What is wrong with an import within a folder that has layers, if anything. */
function layerFault(parent, file, path) {
  const order = layers[parent]
  if (!order || /\.test\.tsx?$/.test(file)) return
  const [from, to] = [file, path].map((one) => one.slice(parent.length + 1))
  const layerOf = (one) => {
    const layer = order.findIndex((name) => one === name || one.startsWith(`${name}/`))
    return layer < 0 && !one.includes('/') ? order.length : layer
  }
  const unknown = [from, to].find((one) => layerOf(one) < 0)
  if (unknown) return `Add the folder ${unknown.split('/', 1)} to the layers of ${parent} in scripts/import-rules.js`
  if (layerOf(to) > layerOf(from)) {
    const [lower, upper] = [from, to].map((one) => order[layerOf(one)] ?? one)
    return `${lower} may not import ${upper}, a layer above it: take it as an argument, or move what both need down`
  }
}

/** What is wrong with the import, if anything. */
function fault(file, specifier) {
  const from = folderOf(file)
  const path = pathOf(specifier, file)
  if (!path) {
    const kind = Object.keys(packages).find((name) => packages[name].test(specifier))
    return kind && !allowed[from].includes(kind) && `${from} may not import ${kind} packages`
  }
  if (path === 'package.json') return
  const isMain = file === 'src/window/main.tsx'
  if (path.endsWith('/entry.ts')) return !isMain && 'Only main.tsx imports an entry.ts'
  const to = folderOf(path)
  if (to !== from && !allowed[from].includes(to)) return `${from} may not import ${to ?? path}`
  const upward = to === from && layerFault(from, file, path)
  if (upward) return upward
  const isOtherFeature = featureOf(path) !== featureOf(file)
  if (specifier.startsWith('.') && !isMain && (to !== from || isOtherFeature))
    return 'Another folder is imported by its alias, as in #core/…, not by a relative path'
  if (to === 'src/window/features' && isOtherFeature && path !== `${featureOf(path)}index.ts`)
    return 'Another feature is imported through its index.ts'
}

const imports = {
  create(context) {
    const file = relative(root, context.filename)
    if (!folderOf(file))
      return {
        Program: (node) =>
          context.report({ node, message: `No rule lists the folder of ${file}: add it to scripts/import-rules.js` }),
      }
    const check = ({ source }) => {
      const message = typeof source?.value === 'string' && fault(file, source.value)
      if (message) context.report({ node: source, message })
    }
    return {
      ImportDeclaration: check,
      ImportExpression: check,
      TSImportType: check,
      ExportNamedDeclaration: check,
      ExportAllDeclaration: check,
    }
  },
}

export default { meta: { name: 'yorv' }, rules: { imports } }
