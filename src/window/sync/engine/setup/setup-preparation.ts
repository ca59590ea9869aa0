import type { FileApi } from '#shared/files/index.ts'
import { pathIdentityKey } from '#shared/paths/index.ts'
import { sha256Hex } from '#shared/sync/sha256.ts'
import { SyncTreeScanner } from '#shared/sync/tree/index.ts'
import type { FileCodec, ItemCapture } from '../codecs/index.ts'
import { inParallel } from '../in-parallel.ts'
import type { StagedEntry, StageHandle, SyncJournal } from '../journal/index.ts'
import { isSameJson } from './json-digest.ts'
import { FoundationSetupError } from './setup-errors.ts'
import { assertPlanBinding, parseSetupPlanText, type PlannedFile, type SetupPlan } from './setup-plan.ts'

interface SetupPreparationOptions {
  journal: SyncJournal
  codec: FileCodec
  withFiles: <Result>(work: (files: FileApi) => Promise<Result>) => Promise<Result>
  assertCurrent: () => Promise<void>
}

interface FileToSeal {
  itemId: string
  sealedPath: string
  bytes: number
  sha256: string
}

function require(condition: unknown, code: string): asserts condition {
  if (!condition) throw new FoundationSetupError(code)
}

/**
 * Encrypts all local files of an approved plan, and stores them with the plan. After an interruption, it uses the files
 * that are already encrypted.
 */
export class SetupPreparation {
  readonly #options: SetupPreparationOptions

  constructor(options: SetupPreparationOptions) {
    this.#options = options
  }

  /** `previousDigest` identifies an earlier plan that this one replaces. */
  async prepare(approvedPlan: SetupPlan, previousDigest?: string): Promise<SetupPlan> {
    const { journal, withFiles, assertCurrent } = this.#options
    const plan = parseSetupPlanText(JSON.stringify(approvedPlan))
    assertPlanBinding(plan, journal.binding)
    await assertCurrent()
    const stored = await journal.setup()
    if (stored?.plan.digest === plan.digest) return stored.plan
    require(!stored || stored.plan.digest === previousDigest, 'setup-already-approved')

    const stage = await journal.beginSetupPreparation(plan, previousDigest)
    const { root, settings, local } = plan.preview
    const scanner = new SyncTreeScanner(root.canonicalPath, settings.scanLimits, settings.excludedPaths)
    const remotes = new Map(plan.preview.remote.items.map(({ itemId, path }) => [itemId, path]))
    return withFiles(async (files) => {
      const before = await scanner.snapshot(files)
      require(before.digest === local.digest, 'local-changed')
      const staged = await journal.staging.entries(stage)
      const writer = journal.stageWriter(stage)
      const stageFile = async ([index, planned]: [number, PlannedFile]) => {
        const listed = before.files[index]
        require(listed?.path === planned.path, 'local-changed')
        // A file is the same as in the cloud vault only if its path has the same spelling.
        const remote = remotes.get(planned.itemId)
        const isAlike = remote !== undefined && pathIdentityKey(remote) === pathIdentityKey(planned.path)
        const file = { ...planned, ...listed, sealedPath: isAlike ? remote : planned.path }
        const entry = { key: planned.path, source: listed.sha256, itemId: planned.itemId }
        if (isSameJson(staged.get(entry.key), entry)) await this.#checkStaged(stage, entry, file)
        else await writer.add(entry, await this.#seal(file, () => scanner.read(files, planned.path)))
      }
      await writer.during(() => inParallel(plan.files.entries(), stageFile))
      require((await scanner.snapshot(files)).digest === before.digest, 'local-changed')
      await assertCurrent()
      return journal.prepareSetup(plan, stage, previousDigest)
    })
  }

  async #checkStaged(stage: StageHandle, entry: StagedEntry, { sealedPath, sha256, bytes }: FileToSeal): Promise<void> {
    const { journal, codec } = this.#options
    const capture = await journal.stagedCapture(stage, entry)
    const identity = { scope: journal.binding.scope, itemId: entry.itemId }
    const header = capture.kind === 'put' ? codec.describe(identity, capture.metadataCiphertext) : null
    const isSame = header?.path === sealedPath && header.plaintextSha256 === sha256 && header.plaintextBytes === bytes
    require(isSame, 'setup-capture-mismatch')
  }

  async #seal(
    { itemId, sealedPath, sha256, bytes }: FileToSeal,
    read: () => Promise<Uint8Array>,
  ): Promise<ItemCapture> {
    const { journal, codec, assertCurrent } = this.#options
    const plaintext = await read()
    require(plaintext.length === bytes && sha256Hex(plaintext) === sha256, 'local-changed')
    await assertCurrent()
    return codec.seal({ scope: journal.binding.scope, itemId }, sealedPath, plaintext)
  }
}
