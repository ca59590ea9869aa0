import {
  assertNoPortableCollisions,
  isBelow,
  isLockedFilePath,
  pathDirName,
  pathIdentityKey,
} from '#shared/paths/index.ts'
import { sha256Hex } from '#shared/sync/sha256.ts'
import { type FileCodec, type ItemCapture, type OpenedFile } from '../codecs/index.ts'
import {
  FoundationJournalError,
  type Resolution,
  type ResolutionChange,
  type ResolutionDecision,
  type ResolutionPlan,
  type ReviewReason,
  type RunToken,
  type SyncJournal,
} from '../journal/index.ts'
import type { NotePort } from '../platform/index.ts'
import { commitMove } from './commit-move.ts'
import { assertReview, FoundationReviewError } from './errors.ts'
import { type Answer, findAnswer } from './find-answer.ts'
import { ItemVersions, measureOf } from './item-versions.ts'
import { keptCopyPath } from './kept-copy-path.ts'
import { type FoundVersion, type InspectedCase, inspectCase, recoveryFolder, versionId } from './review-case.ts'
import { pathsToClear, placeOf } from './review-paths.ts'
import { startOfDifference } from './start-of-difference.ts'
import type { VaultFiles } from './vault-files.ts'
import { type Finding, type PublicationChange, VaultPublisher } from './vault-publisher.ts'

/** A version of a file in a conflict. */
export interface ReviewVersion {
  id: string
  /** The places where the version was found. */
  labels: string[]
  path: string | null
  bytes: number
  deleted: boolean
  /** A part of the content, once it was loaded: from a little before the first difference on. */
  plaintext: Uint8Array | null
  /** How much of the content comes before that. */
  previewStart: number
  previewLoaded: boolean
  previewTruncated: boolean
}

export interface ReviewView {
  caseId: string
  itemId: string
  /** Names what is shown; a choice is refused when that has changed. */
  token: string
  reason: ReviewReason | null
  path: string | null
  localVersionId: string | null
  remoteRevision: number
  /** An earlier choice has not ended yet. */
  resolving: boolean
  /** What the note has become on the side that seems to have deleted it. */
  replacedBy: 'locked' | 'plain' | null
  versions: ReviewVersion[]
}

export type ResolutionResult =
  | { outcome: 'resolved'; id: string; copyItemId: string | null; paths: string[] }
  /** The files had changed, or could not be written: the user has to choose again. */
  | { outcome: 'review_required'; id: string; reason: ReviewReason | null }

export interface ReviewStoreOptions {
  journal: SyncJournal
  codec: FileCodec
  files: VaultFiles
  newId: () => string
  notes: NotePort
  onResolved: OnResolved
}

/** Called with the paths that a choice has changed, and with the one at which the note was protected or unlocked. */
export type OnResolved = (itemId: string, paths: readonly string[], otherForm: string | null) => void

const PREVIEW_BYTES = 16_384
/** A version that is hardly longer than what the screen shows at once. */
const SHORT_BYTES = 500
/** Larger versions are decrypted only when asked for. */
const LARGE_BYTES = 256 * 1024

function fail(code: string): never {
  throw new FoundationReviewError(code)
}

/** Shows all versions of a file in conflict, and carries out what the user chooses. None of the others is discarded. */
export class ReviewStore {
  readonly #options: ReviewStoreOptions
  readonly #journal: SyncJournal
  readonly #files: VaultFiles
  readonly #versions: ItemVersions

  constructor(options: ReviewStoreOptions) {
    this.#options = options
    this.#journal = options.journal
    this.#files = options.files
    this.#versions = new ItemVersions(options.codec, options.journal.binding.scope, fail)
  }

  async preview(run: RunToken, caseId: string, requested?: string): Promise<ReviewView> {
    const found = await this.#inspect(run, caseId)
    assertReview(requested === undefined || found.versions.has(requested), 'version-not-reviewed')
    const view = viewOf(caseId, found)
    const local = view.versions.find(({ id }) => id === found.localVersionId)
    const remote = view.versions.find(({ labels }) => labels.includes(`Remote version ${view.remoteRevision}`))
    for (const version of view.versions) {
      const isShown = version === local || version === remote
      if (version.id !== requested && (version.bytes > LARGE_BYTES || !isShown)) continue
      const stored = found.versions.get(version.id)!
      const capture = await this.#load(run, caseId, stored)
      const other = version === local ? remote : local
      if (other && other !== version && version.bytes > SHORT_BYTES) {
        const contents = [version, other].map(({ id }) => this.#openVersion(run, caseId, found, id))
        const [one, another] = await Promise.all(contents)
        if (one && another) version.previewStart = startOfDifference(one.plaintext, another.plaintext)
      }
      version.plaintext = this.#versions.preview(stored.itemId, capture, PREVIEW_BYTES, version.previewStart)
      version.previewLoaded = true
      version.previewTruncated = version.previewStart > 0 || version.bytes > PREVIEW_BYTES
    }
    assertReview((await this.#journal.reviewToken(run, caseId)) === found.metadata.journalToken, 'review-changed')
    return view
  }

  async resolve(run: RunToken, decision: ResolutionDecision): Promise<ResolutionResult> {
    const stored = await this.#journal.resolution(run, decision.id)
    if (stored) {
      const isSame = JSON.stringify(stored.plan.decision) === JSON.stringify(decision)
      assertReview(isSame, 'decision-id-reused')
      return this.execute(run, stored)
    }
    const found = await this.#inspect(run, decision.caseId)
    assertReview(viewOf(decision.caseId, found).token === decision.token, 'review-changed')
    assertReview(!found.resolving, 'resolution-in-progress')
    return this.#carryOut(run, await this.#plan(run, decision, found), found.otherForm)
  }

  async #carryOut(run: RunToken, plan: ResolutionPlan, otherForm: string | null): Promise<ResolutionResult> {
    for (const { path, after } of plan.changes)
      assertReview(after || !(await this.#files.isBeingChanged(path)), 'review-changed')
    const result = await this.execute(run, await this.#journal.prepareResolution(run, plan))
    if (result.outcome === 'resolved') this.#options.onResolved(plan.itemId, result.paths, otherForm)
    return result
  }

  /** Returns the answer to a conflict that needs no decision of the user, or null. */
  async findAnswer(run: RunToken, caseId: string): Promise<{ found: InspectedCase; answer: Answer } | null> {
    const found = await this.#inspect(run, caseId)
    const { itemId } = found.metadata.intent
    const answer = await findAnswer(found, {
      open: (id) => this.#openVersion(run, caseId, found, id),
      isNew: (path) => this.#journal.isPathNewSince(run, this.#versions.pathClaim(path), itemId),
      read: (path) => this.#files.read(path),
      areKeysNeeded: async (path) => (await this.#isAwaitingLocked(run, path)) || (await this.#files.needsKeys(path)),
    })
    return answer && { found, answer }
  }

  /** Whether a locked file in the folder of these keys was received, but is not in place. It may be in a conflict, too. */
  async #isAwaitingLocked(run: RunToken, keysPath: string): Promise<boolean> {
    const folder = pathIdentityKey(pathDirName(keysPath))
    return (await this.#journal.filesToApply(run)).some(({ itemId, metadataCiphertext }) => {
      const path = this.#options.codec.receivedPath(this.#versions.identity(itemId), metadataCiphertext)
      return path === null || (isLockedFilePath(path) && isBelow(pathIdentityKey(path), folder))
    })
  }

  /** Settles a conflict that needs no decision of the user. Returns null if this one does. */
  async settle(run: RunToken, caseId: string): Promise<ResolutionResult | null> {
    const settled = await this.findAnswer(run, caseId)
    if (!settled) return null
    const { found, answer } = settled
    const choice = { kind: 'version' as const, versionId: answer.versionId }
    const decision = { id: this.#options.newId(), caseId, token: viewOf(caseId, found).token, choice }
    return this.#carryOut(run, await this.#plan(run, decision, found, answer.text), found.otherForm)
  }

  async resume(run: RunToken, decisionId: string): Promise<ResolutionResult> {
    const stored = await this.#journal.resolution(run, decisionId)
    assertReview(stored, 'resolution-missing')
    return this.execute(run, stored)
  }

  #inspect(run: RunToken, caseId: string): Promise<InspectedCase> {
    return inspectCase({ journal: this.#journal, files: this.#files, versions: this.#versions }, run, caseId)
  }

  async #load(run: RunToken, caseId: string, { capture }: FoundVersion): Promise<ItemCapture> {
    return 'ref' in capture ? this.#journal.reviewCapture(run, caseId, capture) : capture
  }

  async #openVersion(run: RunToken, caseId: string, found: InspectedCase, id: string): Promise<OpenedFile | null> {
    const version = found.versions.get(id)
    assertReview(version, 'version-not-reviewed')
    return this.#versions.open(version.itemId, await this.#load(run, caseId, version))
  }

  /** `text` replaces that of the chosen version. */
  async #plan(
    run: RunToken,
    decision: ResolutionDecision,
    found: InspectedCase,
    text?: Uint8Array,
  ): Promise<ResolutionPlan> {
    const { caseId, choice } = decision
    const { metadata, guards } = found
    const { itemId } = metadata.intent
    const chosenId = choice.kind === 'version' ? choice.versionId : choice.primaryVersionId
    const chosen = await this.#openVersion(run, caseId, found, chosenId)
    const cleared = pathsToClear(found)
    const chosenPath = chosen && placeOf(found, chosen.header.path)
    let primaryPath = chosenPath
    const occupant = guards.find(({ path }) => path === primaryPath)?.before ?? null
    const isOwnPlace = primaryPath === found.path || cleared.some((path) => path === primaryPath)
    const isOccupied = !isOwnPlace && occupant?.kind === 'put' && versionId(occupant) !== chosenId
    if (primaryPath && (isOccupied || found.otherForm)) {
      // The user decides about one file, and must not lose another one that has come to lie there. Nor may a readable and
      // a locked note have the same name.
      primaryPath = keptCopyPath(primaryPath, decision.id)
      assertReview(!(await this.#files.exists(primaryPath)), 'copy-path-occupied')
      guards.push({ path: primaryPath, logicalPath: primaryPath, before: null })
    }
    const primary = this.#versions.seal(itemId, primaryPath ?? '', chosen && (text ?? chosen.plaintext))

    const changes: ResolutionChange[] = []
    for (const path of cleared) {
      if (path === primaryPath) continue
      changes.push({ path, before: await this.#preimage(found, path), after: null, afterItemId: itemId })
    }
    if (primaryPath !== null) {
      if (!guards.some(({ path }) => path === primaryPath)) fail('missing-reviewed-path')
      const before = await this.#preimage(found, primaryPath)
      changes.push({ path: primaryPath, before, after: primary, afterItemId: itemId })
    }

    let copy: ResolutionPlan['copy'] = null
    if (choice.kind === 'keep_both') {
      const other = await this.#openVersion(run, caseId, found, choice.copyVersionId)
      assertReview(chosen && other && choice.copyVersionId !== chosenId, 'keep-both-needs-two-files')
      const copyId = this.#options.newId()
      const path = keptCopyPath(placeOf(found, other.header.path), copyId)
      const isFree = !guards.some((guard) => guard.path === path) && !(await this.#files.exists(path))
      assertReview(isFree, 'copy-path-occupied')
      copy = { itemId: copyId, capture: this.#versions.seal(copyId, path, other.plaintext) }
      guards.push({ path, logicalPath: path, before: null })
      changes.push({ path, before: null, after: copy.capture, afterItemId: copyId })
    }
    assertNoPortableCollisions(changes.map(({ path }) => path))
    return {
      decision,
      itemId,
      journalToken: metadata.journalToken,
      remoteRevision: metadata.remotes.at(-1)!.change.revision,
      primary,
      copy,
      guards,
      changes: changes.toSorted((one, other) => (one.path < other.path ? -1 : 1)),
    }
  }

  /** What the path holds now, which must be what the user has seen. */
  async #preimage({ guards, metadata }: InspectedCase, path: string): Promise<ItemCapture | null> {
    const guard = guards.find((one) => one.path === path)
    assertReview(guard, 'missing-reviewed-path')
    const bytes = await this.#files.read(path)
    const current = bytes && this.#versions.seal(metadata.intent.itemId, guard.logicalPath, bytes)
    assertReview(versionId(current) === versionId(guard.before), 'review-changed')
    return current
  }

  /** Carries out a stored choice, from wherever an earlier attempt has stopped. */
  async execute(run: RunToken, { state, plan, reason }: Resolution): Promise<ResolutionResult> {
    const { decision, itemId, copy, guards, changes } = plan
    const { id, caseId } = decision
    if (state === 'review') return { outcome: 'review_required', id, reason }
    const paths = changes.map(({ path }) => path)
    const resolved: ResolutionResult = { outcome: 'resolved', id, copyItemId: copy?.itemId ?? null, paths }
    if (state === 'committed') {
      await this.#releasePins(run, caseId)
      return resolved
    }

    const folder = recoveryFolder(this.#journal, 'resolutions', id)
    const publication = changes.map(({ path, before, after, afterItemId }, index): PublicationChange => {
      const opened = this.#versions.open(afterItemId, after)
      assertReview(!opened || opened.header.path === path, 'plan-path-mismatch')
      return {
        path,
        before: measureOf(this.#versions.describe(itemId, before)),
        after: opened && { ...measureOf(opened.header)!, bytes: opened.plaintext },
        stage: `${folder}/staged/${index}`,
        quarantine: `${folder}/before/${index}`,
      }
    })
    const expected = guards.map(({ path, logicalPath, before }) => {
      const header = this.#versions.describe(itemId, before)
      assertReview(!header || header.path === logicalPath, 'guard-path-mismatch')
      return { path, logicalPath, before: measureOf(header) }
    })

    const { notes } = this.#options
    const transitions = noteTransitions(plan, this.#versions.describe(itemId, plan.primary)?.path ?? null)
    for (const transition of transitions) await notes.prepare(transition)
    const publisher = new VaultPublisher(this.#files, () => this.#stillCurrent(run, id))
    const result = await publisher.publish(publication, expected)
    if (result.outcome === 'review') return this.#stop(run, plan, result.reason, result.found)
    for (const transition of transitions) await commitMove(notes, this.#files, transition)
    await this.#journal.commitResolution(run, id)
    await this.#releasePins(run, caseId)
    return resolved
  }

  async #stillCurrent(run: RunToken, id: string): Promise<boolean> {
    try {
      await this.#journal.assertResolution(run, id)
      return true
    } catch (error) {
      if (error instanceof FoundationJournalError && error.code === 'review-changed') return false
      throw error
    }
  }

  async #stop(
    run: RunToken,
    { decision, itemId }: ResolutionPlan,
    reason: ReviewReason,
    found: Finding | null,
  ): Promise<ResolutionResult> {
    const { id, caseId } = decision
    if (found) {
      const capture = this.#versions.seal(itemId, found.logicalPath, found.bytes)
      await this.#journal.preserveApplyObservation(run, caseId, found.location, capture, reason)
    }
    await this.#journal.requireResolutionReview(run, id, reason)
    return { outcome: 'review_required', id, reason }
  }

  /** Deletes expected moves from the index that never happened. */
  async #releasePins(run: RunToken, caseId: string): Promise<void> {
    const { notes } = this.#options
    await notes.cancel(caseId)
    for (const { plan } of await this.#journal.resolutionsMetadataForCase(run, caseId)) {
      for (const { path } of plan.changes) await notes.cancel(transitionId(plan.decision.id, path))
    }
  }
}

const formOf = (path: string) => (isLockedFilePath(path) ? 'locked' : 'plain')

function viewOf(caseId: string, { metadata, versions, guards, otherForm, ...found }: InspectedCase): ReviewView {
  const ids = [...versions.keys()].toSorted()
  const held = guards.map(({ path, before }) => [path, before?.kind === 'put' ? before.fingerprint : 'delete'])
  return {
    caseId,
    itemId: metadata.intent.itemId,
    token: sha256Hex(JSON.stringify({ journal: metadata.journalToken, versions: ids, guards: held, otherForm })),
    reason: metadata.intent.reason,
    path: found.path,
    localVersionId: found.localVersionId,
    remoteRevision: metadata.remotes.at(-1)!.change.revision,
    resolving: found.resolving,
    replacedBy: otherForm === null ? null : formOf(otherForm),
    versions: ids.map((id) => {
      const { header, labels } = versions.get(id)!
      return {
        id,
        labels: [...labels].toSorted(),
        path: header?.path ?? null,
        bytes: header?.plaintextBytes ?? 0,
        deleted: !header,
        plaintext: null,
        previewStart: 0,
        previewLoaded: false,
        previewTruncated: false,
      }
    }),
  }
}

function transitionId(decisionId: string, path: string): string {
  const hash = sha256Hex(`note-resolution:${decisionId}:${path}`)
  const parts = [hash.slice(0, 8), hash.slice(8, 12), `4${hash.slice(13, 16)}`, `8${hash.slice(17, 20)}`]
  return [...parts, hash.slice(20, 32)].join('-')
}

const noteTransitions = ({ decision, changes }: ResolutionPlan, target: string | null) =>
  changes
    .filter(({ after, path }) => !after && path !== target)
    .map(({ path }) => ({ id: transitionId(decision.id, path), source: path, target }))
