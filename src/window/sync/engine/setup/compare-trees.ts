import { pathIdentityKey } from '#shared/paths/index.ts'
import type { TreeLimits, TreeSnapshot } from '#shared/sync/tree/index.ts'
import { ENVELOPE_OVERHEAD } from '../codecs/index.ts'
import type { ConnectionPreviewRecord, PreviewEntry, PreviewIssue, RemoteFileItem } from './preview-record.ts'
import { byCodeUnits } from './remote-snapshot.ts'
import { FoundationPreviewError } from './setup-errors.ts'

export interface TreeComparison {
  entries: PreviewEntry[]
  counts: ConnectionPreviewRecord['counts']
  transfers: ConnectionPreviewRecord['transfers']
  issues: PreviewIssue[]
}

const isAttachment = (path: string) => !/\.(?:md|markdown)$/i.test(path)

function createIssueList() {
  const issues = new Map<string, PreviewIssue>()
  return {
    add: (code: PreviewIssue['code'], path: string) => void issues.set(`${code}\0${path}`, { code, path }),
    sorted: () => [...issues.values()].sort((a, b) => byCodeUnits(a.path, b.path) || byCodeUnits(a.code, b.code)),
  }
}

type Issues = ReturnType<typeof createIssueList>

/** The keys of all folders, of which each must have one spelling. */
function folderKeys(directories: readonly string[], files: readonly { path: string }[], issues: Issues): Set<string> {
  const spellings = new Map(directories.map((path) => [pathIdentityKey(path), path]))
  const seen = new Set(directories)
  for (const { path } of files) {
    for (let end = path.indexOf('/', 1); end > 0; end = path.indexOf('/', end + 1)) {
      const folder = path.slice(0, end)
      if (seen.has(folder)) continue
      seen.add(folder)
      const key = pathIdentityKey(folder)
      if (spellings.has(key)) issues.add('path_alias', folder)
      spellings.set(key, folder)
    }
  }
  return new Set(spellings.keys())
}

function groupByKey(items: readonly RemoteFileItem[]): Map<string, RemoteFileItem[]> {
  const groups = new Map<string, RemoteFileItem[]>()
  for (const item of items) {
    const key = pathIdentityKey(item.path)
    const group = groups.get(key)
    if (group) group.push(item)
    else groups.set(key, [item])
  }
  return groups
}

function countEntries(entries: readonly PreviewEntry[]): TreeComparison['counts'] {
  const counts = { identical: 0, local_only: 0, remote_only: 0, collision: 0, remote_deleted: 0, attachments: 0 }
  for (const { classification, attachment } of entries) {
    counts[classification]++
    if (attachment) counts.attachments++
  }
  return counts
}

function sumTransfers(entries: readonly PreviewEntry[]): TreeComparison['transfers'] {
  const transfers = { uploadBytes: 0, downloadBytes: 0, reviewLocalBytes: 0, reviewRemoteBytes: 0 }
  for (const { classification, local, remote } of entries) {
    if (classification === 'local_only') transfers.uploadBytes += local!.bytes + ENVELOPE_OVERHEAD
    if (classification === 'remote_only') transfers.downloadBytes += remote!.ciphertextBytes
    if (classification === 'collision' || classification === 'remote_deleted') {
      transfers.reviewLocalBytes += local!.bytes
      if (remote!.kind === 'put') transfers.reviewRemoteBytes += remote!.bytes
    }
  }
  return transfers
}

/** What each file of the folder and of the cloud vault will meet on the other side. */
export function compareTrees(
  local: TreeSnapshot,
  remoteItems: readonly RemoteFileItem[],
  limits: Pick<TreeLimits, 'maxEntries' | 'maxTotalBytes'>,
): TreeComparison {
  const issues = createIssueList()
  const puts = remoteItems.filter(({ kind }) => kind === 'put')
  const deletions = groupByKey(remoteItems.filter(({ kind }) => kind === 'delete'))
  const files = [...local.files, ...puts]
  const folders = folderKeys(local.directories, files, issues)
  const keys = new Set(folders)
  for (const { path } of files) {
    const key = pathIdentityKey(path)
    if (folders.has(key)) issues.add('path_kind_collision', path)
    keys.add(key)
  }
  if (keys.size > limits.maxEntries) throw new FoundationPreviewError('merged-entry-limit')

  const unmatched = new Map<string, RemoteFileItem>()
  for (const [key, [first, ...others]] of groupByKey(puts)) {
    unmatched.set(key, first!)
    for (const { path } of others) issues.add('remote_path_collision', path)
  }

  const entryFor = (file: TreeSnapshot['files'][number]): PreviewEntry => {
    const { path } = file
    const key = pathIdentityKey(path)
    const common = { path, attachment: isAttachment(path), local: file }
    const put = unmatched.get(key)
    const deleted = deletions.get(key)
    const remote = put ?? deleted?.[0]
    if (remote && remote.path !== path) issues.add('path_alias', path)
    if (put) {
      unmatched.delete(key)
      const isIdentical = put.bytes === file.bytes && put.sha256 === file.sha256
      return { ...common, classification: isIdentical ? 'identical' : 'collision', remote: put }
    }
    if (deleted && deleted.length > 1) issues.add('ambiguous_deleted_path', path)
    return { ...common, classification: remote ? 'remote_deleted' : 'local_only', remote: remote ?? null }
  }
  const entries = local.files.map(entryFor)
  let totalBytes = local.bytes
  for (const remote of unmatched.values()) {
    const { path, bytes } = remote
    entries.push({ path, classification: 'remote_only', attachment: isAttachment(path), local: null, remote })
    totalBytes += bytes
  }
  if (totalBytes > limits.maxTotalBytes) throw new FoundationPreviewError('merged-size-limit')

  entries.sort((a, b) => byCodeUnits(a.path, b.path))
  return { entries, counts: countEntries(entries), transfers: sumTransfers(entries), issues: issues.sorted() }
}
