import { isNativeMobile } from './platform.ts'

/** What only the desktop offers. */
const CAPABILITIES = [
  'protectedFiles',
  'fileExport',
  'print',
  'presentationPdfExport',
  'revealInFileManager',
  'splitView',
  'editorSidePanels',
] as const

type PlatformCapability = (typeof CAPABILITIES)[number]
export type PlatformCapabilities = Record<PlatformCapability, boolean>

/** Commands that need a capability; all others always stay. */
const GATES = new Map<string, PlatformCapability>([
  ['export-presentation-pdf', 'presentationPdfExport'],
  ['export-pdf', 'fileExport'],
  ['export-html', 'fileExport'],
  ['export-markdown', 'fileExport'],
  ['print-note', 'print'],
  ['split-right', 'splitView'],
  ['split-down', 'splitView'],
  ['close-split', 'splitView'],
  ['close-pane', 'splitView'],
  ['swap-panes', 'splitView'],
  ['move-tab-to-other-pane', 'splitView'],
  ['reset-split-divider', 'splitView'],
  ['focus-left-pane', 'splitView'],
  ['focus-right-pane', 'splitView'],
  ['toggle-outline', 'editorSidePanels'],
  ['toggle-backlinks', 'editorSidePanels'],
])

export function getPlatformCapabilities(): PlatformCapabilities {
  const offered = !isNativeMobile()
  return Object.fromEntries(CAPABILITIES.map((name) => [name, offered])) as PlatformCapabilities
}

export function filterCommandsByCapability<Command extends { id: string }>(
  commands: readonly Command[],
  capabilities: PlatformCapabilities = getPlatformCapabilities(),
): Command[] {
  return commands.filter(({ id }) => {
    const gate = GATES.get(id)
    return !gate || capabilities[gate]
  })
}
