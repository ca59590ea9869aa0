import { mapStorageError } from '#shared/sync/binding/index.ts'
import type { ObservationLocation, ReviewReason } from '../journal/index.ts'
import { type FileMeasure, isSameContent, type VaultFiles } from './vault-files.ts'

interface NewContent extends FileMeasure {
  bytes: Uint8Array
}

export interface PublicationChange {
  path: string
  /** What the path must hold now. */
  before: FileMeasure | null
  /** What it will hold. */
  after: NewContent | null
  /** The path at which the new file is written first. */
  stage: string
  /** The path that keeps the old file. */
  quarantine: string
}

/** A file that must not change while others are published. */
export interface PublicationGuard {
  path: string
  /** The path that its content belongs to. */
  logicalPath: string
  before: FileMeasure | null
}

interface Place {
  path: string
  /** The path that the content belongs to. */
  logicalPath: string
  location: ObservationLocation
}

/** What stood somewhere in place of what was expected. */
export interface Finding extends Place {
  bytes: Uint8Array | null
}

export type PublicationResult =
  | { outcome: 'published' }
  | { outcome: 'review'; reason: ReviewReason; found: Finding | null }

/** A change with what its two places hold by now. */
interface Step extends PublicationChange {
  current: FileMeasure | null
  displaced: FileMeasure | null
}

/** Ends a publication; thrown and caught within it. */
class Obstacle {
  readonly reason: ReviewReason
  readonly place: Place | null

  constructor(reason: ReviewReason, place: Place | null = null) {
    this.reason = reason
    this.place = place
  }
}

/**
 * Moves new contents into place, one rename at a time.
 *
 * 1. At every moment, the old file is at its path or in quarantine.
 * 2. A publication that was cut off goes on when it is called again: what has been done already is passed over.
 * 3. A file that is not what was expected ends it, also one that was written to just before it was moved away. The user
 *    then decides.
 * 4. Until the user has decided, the old files lie at their paths again.
 * 5. Nothing more is moved once `stillCurrent` says no.
 */
export class VaultPublisher {
  readonly #files: VaultFiles
  readonly #stillCurrent: () => Promise<boolean>

  constructor(files: VaultFiles, stillCurrent: () => Promise<boolean>) {
    this.#files = files
    this.#stillCurrent = stillCurrent
  }

  async publish(
    changes: readonly PublicationChange[],
    guards: readonly PublicationGuard[] = [],
  ): Promise<PublicationResult> {
    try {
      await this.#assertCurrent()
      await this.#checkGuards(changes, guards)
      const steps: Step[] = []
      for (const change of changes) steps.push(await this.#stage(change))
      for (const step of steps) await this.#displace(step)
      for (const step of steps) await this.#place(step)
      for (const step of steps) await this.#verify(step)
      await this.#checkGuards(changes, guards)
      await this.#assertCurrent()
      return { outcome: 'published' }
    } catch (error) {
      if (!(error instanceof Obstacle)) {
        // What stopped this may stop the way back, too; the next attempt goes on from there.
        for (const change of changes) await this.#putBack(change).catch(() => {})
        throw error
      }
      const { reason, place } = error
      const found = place && { ...place, bytes: await this.#files.read(place.path) }
      for (const change of changes) await this.#putBack(change)
      return { outcome: 'review', reason, found }
    }
  }

  /** Moves the old file back, so that the folder contains it until the user decides. */
  async #putBack({ path, before, quarantine }: PublicationChange): Promise<void> {
    if (!before || (await this.#files.exists(path)) || !(await this.#files.exists(quarantine))) return
    await this.#files.move(quarantine, path)
  }

  async #assertCurrent(): Promise<void> {
    if (!(await this.#stillCurrent())) throw new Obstacle('generation_changed')
  }

  async #checkGuards(changes: readonly PublicationChange[], guards: readonly PublicationGuard[]): Promise<void> {
    const changed = new Set(changes.map(({ path }) => path))
    for (const { path, logicalPath, before } of guards) {
      if (changed.has(path) || isSameContent(await this.#files.measure(path), before)) continue
      const location = path.startsWith('/.yorv/sync-foundation/') ? 'quarantine' : 'source'
      throw new Obstacle('preimage_changed', { path, logicalPath, location })
    }
  }

  async #stage(change: PublicationChange): Promise<Step> {
    const { path, after, stage, quarantine } = change
    const current = await this.#files.measure(path)
    if (after && !isSameContent(current, after)) {
      const staged = await this.#files.measure(stage)
      if (!staged) await this.#files.create(stage, after.bytes)
      else if (!isSameContent(staged, after)) throw artifactChanged(path, stage, 'stage')
    }
    return { ...change, current, displaced: await this.#files.measure(quarantine) }
  }

  async #displace(step: Step): Promise<void> {
    const { path, before, after, current, displaced, quarantine } = step
    if (before === null) {
      if (displaced) throw artifactChanged(path, quarantine, 'quarantine')
      return
    }
    if (!displaced) {
      if (!isSameContent(current, before)) {
        const place: Place = { path, logicalPath: path, location: 'source' }
        throw new Obstacle(current ? 'preimage_changed' : 'missing_source', place)
      }
      if (isSameContent(before, after)) return
      await this.#move(path, quarantine)
      step.displaced = await this.#files.measure(quarantine)
      step.current = await this.#files.measure(path)
    }
    // Another program may have written to the file just before it was moved away.
    if (!isSameContent(step.displaced, before)) {
      throw new Obstacle('preimage_changed', { path: quarantine, logicalPath: path, location: 'quarantine' })
    }
  }

  async #place({ path, after, stage, current }: Step): Promise<void> {
    if (isSameContent(current, after)) return
    if (current || !after) {
      const place: Place = { path, logicalPath: path, location: after ? 'target' : 'source' }
      throw new Obstacle(after ? 'path_occupied' : 'preimage_changed', place)
    }
    await this.#move(stage, path)
  }

  /** Into a folder that is there more often than not. */
  async #move(from: string, to: string): Promise<void> {
    await this.#assertCurrent()
    if (await this.#files.tryMove(from, to)) return
    try {
      await this.#files.createFolderOf(to)
      await this.#assertCurrent()
      await this.#files.move(from, to)
    } catch (error) {
      if (error instanceof Obstacle || mapStorageError(error)) throw error
      // A folder that can't be written, or a name too long for this disk. Other files can go on.
      await this.#assertCurrent()
      throw new Obstacle('unsupported_path')
    }
  }

  async #verify({ path, after }: Step): Promise<void> {
    const found = after ? await this.#files.measurePlaced(path) : await this.#files.measure(path)
    if (isSameContent(found, after)) return
    const place: Place = { path, logicalPath: path, location: after ? 'target' : 'source' }
    throw new Obstacle(after ? 'publication_changed' : 'preimage_changed', place)
  }
}

const artifactChanged = (logicalPath: string, path: string, location: ObservationLocation) =>
  new Obstacle('artifact_changed', { path, logicalPath, location })
