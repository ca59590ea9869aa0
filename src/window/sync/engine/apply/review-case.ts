import { otherFormPath, pathBaseName, pathIdentityKey } from '#shared/paths/index.ts'
import { sha256Hex } from '#shared/sync/sha256.ts'
import { MOST_SYNC_ITEMS } from '#shared/sync/sync-size.ts'
import type { FileItemHeader, ItemCapture } from '../codecs/index.ts'
import type {
  MetadataCapture,
  ObservationLocation,
  ResolutionGuard,
  ReviewMetadata,
  RunToken,
  SyncJournal,
} from '../journal/index.ts'
import { assertReview } from './errors.ts'
import { type ItemVersions, measureOf, type VersionMetadata } from './item-versions.ts'
import { isSameContent, type VaultFiles } from './vault-files.ts'

export const versionId = (version: VersionMetadata | null) =>
  sha256Hex(version?.kind === 'put' ? version.fingerprint : 'delete')

/** A version in a conflict, with all places where it was found. */
export interface FoundVersion {
  id: string
  labels: Set<string>
  /** The item that it was sealed for. */
  itemId: string
  header: FileItemHeader | null
  /** With its content, or with where the journal stores that. */
  capture: MetadataCapture | ItemCapture
}

export interface InspectedCase {
  metadata: ReviewMetadata
  versions: Map<string, FoundVersion>
  /** What each path holds now that has to do with the case. */
  guards: ResolutionGuard[]
  /** The file's current or last path on this device. */
  path: string | null
  localVersionId: string | null
  resolving: boolean
  /**
   * The file is deleted on one side only because its note was locked or unlocked there, or moved across the border of a
   * protected folder. This is the path of what the note has become.
   */
  otherForm: string | null
  /** How the folder spells the path of a version. */
  spelled: (path: string) => string
}

export interface CaseContext {
  journal: SyncJournal
  files: VaultFiles
  versions: ItemVersions
}

export const recoveryFolder = ({ binding }: SyncJournal, kind: 'intents' | 'resolutions', id: string) =>
  `/.yorv/sync-foundation/${binding.bindingId}/${kind}/${id}`

/**
 * Gathers every version of a case that still exists, in the journal and on the disk. What the journal lacks is stored
 * there, so that it can be chosen and is never lost.
 */
export async function inspectCase(context: CaseContext, run: RunToken, caseId: string): Promise<InspectedCase> {
  const { journal, files, versions: codec } = context
  const metadata = await journal.reviewMetadata(run, caseId)
  const { item, intent, remotes, previousResolutions } = metadata
  const { itemId } = intent
  const resolving = previousResolutions.some(({ state }) => state === 'prepared')
  const versions = new Map<string, FoundVersion>()
  const paths = new Set<string>()
  const guards: ResolutionGuard[] = []

  /** Returns the version's path. */
  function add(capture: FoundVersion['capture'] | null, label: string, owner = itemId): string | null {
    if (!capture) return null
    const id = versionId(capture)
    const version = versions.get(id) ?? {
      id,
      labels: new Set(),
      itemId: owner,
      header: codec.describe(owner, capture),
      capture,
    }
    versions.set(id, version)
    version.labels.add(label)
    return version.header?.path ?? null
  }
  const addWithPath = (...version: Parameters<typeof add>) => {
    const path = add(...version)
    if (path !== null) paths.add(path)
    return path
  }

  addWithPath(item?.base ?? null, 'Common version')
  const currentPath = addWithPath(item?.current ?? null, 'Saved locally')
  addWithPath(intent.before, 'Before the conflict')
  addWithPath(intent.targetBefore, 'File already at the destination')
  addWithPath(intent.merged, 'Interrupted automatic merge')
  for (const { change, capture } of remotes) {
    assertReview(capture, 'incoming-not-staged')
    addWithPath(capture, `Remote version ${change.revision}`)
  }
  for (const { capture } of metadata.observations) add(capture, 'Recovered version')
  for (const { plan } of previousResolutions) {
    addWithPath(plan.primary, 'Previous choice')
    if (plan.copy) addWithPath(plan.copy.capture, 'Previous kept copy', plan.copy.itemId)
    for (const change of plan.changes) {
      add(change.before, 'Before a previous choice')
      paths.add(change.path)
    }
  }
  const { sourcePath, targetPath } = intent
  for (const path of [sourcePath, targetPath]) if (path !== null) paths.add(path)

  const spellings = new Map<string, string>()
  for (const path of [currentPath, sourcePath, targetPath, ...paths]) {
    if (path === null || spellings.has(pathIdentityKey(path))) continue
    spellings.set(pathIdentityKey(path), await files.localSpelling(path))
  }
  const spelled = (path: string) => spellings.get(pathIdentityKey(path)) ?? path

  const shownPath = currentPath ?? sourcePath ?? targetPath
  const casePath = shownPath && spelled(shownPath)
  const local = [item?.current, intent.before, intent.targetBefore, ...metadata.observations.map((one) => one.capture)]
  const seen: { localVersionId: string | null; hasPreserved: boolean } = { localVersionId: null, hasPreserved: false }

  async function inspect(path: string, place: string, location: ObservationLocation, label: string) {
    let logicalPath = place
    assertReview(guards.length < MOST_SYNC_ITEMS, 'too-many-reviewed-paths')
    const measure = await files.measure(path)
    let found: FoundVersion['capture'] | null = null
    if (measure) {
      const isFound = (version: MetadataCapture | null | undefined) => {
        const header = codec.describe(itemId, version ?? null)
        const isPlace = header && pathIdentityKey(header.path) === pathIdentityKey(place)
        return isPlace && isSameContent(measureOf(header), measure)
      }
      found = local.find(isFound) ?? null
      logicalPath = codec.describe(itemId, found)?.path ?? place
      if (!found) {
        const capture = codec.seal(itemId, logicalPath, await files.read(path))
        found = capture
        if (!resolving) {
          await journal.preserveApplyObservation(run, caseId, location, capture, intent.reason ?? 'diverged')
          seen.hasPreserved = true
        }
      }
      add(found, label)
      if (path === casePath) seen.localVersionId = versionId(found)
    }
    guards.push({ path, logicalPath, before: found && withoutContent(found) })
  }

  const target = targetPath && spelled(targetPath)
  for (const path of [...spellings.values()].toSorted()) {
    await inspect(path, path, path === target ? 'target' : 'source', 'File on this device')
  }
  const own = recoveryFolder(journal, 'intents', caseId)
  if (sourcePath !== null) await inspect(`${own}/before`, sourcePath, 'quarantine', 'Recovered original')
  if (targetPath !== null) await inspect(`${own}/incoming`, targetPath, 'stage', 'Interrupted download')
  for (const { plan } of previousResolutions) {
    const folder = recoveryFolder(journal, 'resolutions', plan.decision.id)
    for (const [index, { path }] of plan.changes.entries()) {
      await inspect(`${folder}/before/${index}`, path, 'quarantine', 'Recovered from a previous choice')
      await inspect(`${folder}/staged/${index}`, path, 'stage', 'Staged by a previous choice')
    }
  }

  const latest = seen.hasPreserved ? await journal.reviewMetadata(run, caseId) : metadata
  assertReview(latest === metadata || isSameCase(latest, metadata), 'review-changed')
  for (const { capture } of latest.observations) add(capture, 'Recovered version')
  const stored = item?.current ?? intent.before ?? intent.targetBefore
  // When the file is deleted on both sides, a text that was found here is what the user has to see.
  const isDeletedThere = latest.remotes.at(-1)!.capture!.kind === 'delete'
  const isDeleted = stored?.kind !== 'put' && isDeletedThere
  const text = latest.observations.find(({ location, capture }) => location !== 'stage' && capture.kind === 'put')
  const shown = (isDeleted && text?.capture) || stored
  const localVersionId = seen.localVersionId ?? (shown && versionId(shown))
  const isDeletedHere = localVersionId === versionId(null)
  const { revision } = latest.remotes[isDeletedThere ? latest.remotes.length - 1 : 0]!.change
  const otherForm =
    isDeletedHere || isDeletedThere ? await findOtherForm(context, run, [...spellings.values()], revision) : null
  return { metadata: latest, versions, guards, path: casePath, localVersionId, resolving, otherForm, spelled }
}

/** One side may have renamed the note or its folder while the other one locked it, so all its paths are looked at. */
async function findOtherForm(
  { journal, files, versions }: CaseContext,
  run: RunToken,
  paths: readonly string[],
  revision: number,
): Promise<string | null> {
  const others = paths.map(otherFormPath)
  for (const path of others) if (await files.exists(path)) return path
  // In another folder, the same name may belong to another note, unless the file is as new as the deletion.
  const names = new Set(others.map((path) => pathIdentityKey(pathBaseName(path))))
  for (const { itemId, metadataCiphertext } of await journal.filesCreatedNear(run, revision)) {
    const { path } = versions.header(itemId, metadataCiphertext)
    if (!names.has(pathIdentityKey(pathBaseName(path)))) continue
    const place = await files.localSpelling(path)
    if (await files.exists(place)) return place
  }
  return null
}

function withoutContent(version: FoundVersion['capture']): VersionMetadata {
  if (version.kind === 'delete') return { kind: 'delete' }
  const { kind, fingerprint, metadataCiphertext, pathClaim } = version
  return { kind, fingerprint, metadataCiphertext, pathClaim }
}

/** Apart from what was just stored. */
function isSameCase(one: ReviewMetadata, other: ReviewMetadata): boolean {
  const text = (metadata: ReviewMetadata) => JSON.stringify({ ...metadata, observations: null, journalToken: null })
  return text(one) === text(other)
}
