import { pathBaseName, pathDirName, pathIdentityKey } from '#shared/paths/index.ts'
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

/** Whether two names look the same. Users can't see a difference in their Unicode form. */
const isNamedAlike = (one: string, other: string) => pathBaseName(one).normalize() === pathBaseName(other).normalize()
const isAttachment = (path: string) => !/\.(?:md|markdown)$/i.test(path)

function createIssueList() {
  const issues = new Map<string, PreviewIssue>()
  return {
    add: (code: PreviewIssue['code'], path: string, spellings?: PreviewIssue['spellings']) =>
      void issues.set(`${code}\0${path}`, { code, path, ...(spellings && { spellings }) }),
    sorted: () => [...issues.values()].sort((a, b) => byCodeUnits(a.path, b.path) || byCodeUnits(a.code, b.code)),
  }
}

type Issues = ReturnType<typeof createIssueList>

/** The folders above a path, from the top. */
function foldersOf(path: string): string[] {
  const folders: string[] = []
  for (let end = path.indexOf('/', 1); end > 0; end = path.indexOf('/', end + 1)) folders.push(path.slice(0, end))
  return folders
}

/**
 * The keys of all folders, and of those that this device spells otherwise than the cloud vault. That can have several
 * spellings of a folder: a change of letter case doesn't travel, but files that are written later bring it.
 */
function compareFolders(local: TreeSnapshot, puts: readonly RemoteFileItem[], issues: Issues) {
  const cloud = new Map<string, Set<string>>()
  for (const folder of new Set(puts.flatMap(({ path }) => foldersOf(path)))) {
    const key = pathIdentityKey(folder)
    const spellings = cloud.get(key)
    if (spellings) spellings.add(folder)
    else cloud.set(key, new Set([folder]))
  }
  const keys = new Set(cloud.keys())
  const aliases = new Set<string>()
  for (const folder of new Set([...local.directories, ...local.files.flatMap(({ path }) => foldersOf(path))])) {
    const key = pathIdentityKey(folder)
    keys.add(key)
    const spellings = [...(cloud.get(key) ?? [])]
    const isBelowAlias = aliases.has(pathDirName(key))
    if (spellings.length === 0 || (!isBelowAlias && spellings.some((other) => isNamedAlike(other, folder)))) continue
    aliases.add(key)
    issues.add('path_alias', spellings[0]!, { here: folder, there: spellings[0]! })
  }
  return { keys, aliases }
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
  const { keys: folders, aliases } = compareFolders(local, puts, issues)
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
    if (remote && (aliases.has(pathDirName(key)) || !isNamedAlike(remote.path, path))) {
      issues.add('path_alias', path, { here: path, there: remote.path })
    }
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
