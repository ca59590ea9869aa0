import type { FileApi } from '#shared/files/index.ts'
import { SyncSelectiveRecoveryRequiredError } from '../binding-identity.ts'
import type { LocalPathState, PullDeleteMutation, PullRenameMutation, PullWriteMutation } from '../run/types.ts'
import { sameFileState } from './local-mutations.ts'
import { isCaseOnlyRename, readFileState } from './recovery-records.ts'

/** The files that a change works with, by absolute path; null where its kind has none. */
export interface OperationFiles {
  fs: FileApi
  /** What is written, deleted, or the new name. */
  target: string
  /** The old name. */
  source: string | null
  staging: string | null
  /** The old file, set aside until the change is committed. */
  preimage: string | null
  /** The new file, when the change is undone. */
  postimage: string | null
  /** Between two names that differ in letter case alone. */
  renaming: string | null
}

const refuse = (code: string): never => {
  throw new SyncSelectiveRecoveryRequiredError(code)
}

export const holds = async (fs: FileApi, path: string | null, state: LocalPathState): Promise<boolean> =>
  path !== null && sameFileState(await readFileState(fs, path), state)

/** Never replaces a file: whatever took the place meanwhile makes it fail. */
export async function moveFile(fs: FileApi, from: string, to: string, unavailable: string): Promise<void> {
  if (!fs.renameNoReplace) refuse(unavailable)
  await fs.renameNoReplace!(from, to)
}

async function setAside(
  { fs, target, preimage }: OperationFiles,
  expected: LocalPathState,
  codes: { unavailable: string; race: string },
): Promise<void> {
  if (!preimage) return refuse('selective_recovery_artifact_path_missing')
  await moveFile(fs, target, preimage, codes.unavailable)
  if (await holds(fs, preimage, expected)) return
  // Another program wrote to the file just before it was moved, so it is moved back. If this fails, recovery finds it.
  await fs.renameNoReplace!(preimage, target).catch(() => {})
  refuse(codes.race)
}

/** The old file is set aside before the new one takes its place. */
export async function publishWrite({ expected }: PullWriteMutation, files: OperationFiles): Promise<void> {
  const { fs, target, staging, preimage } = files
  if (expected.exists && preimage && (await fs.exists(preimage))) {
    if (!(await holds(fs, preimage, expected))) refuse('selective_recovery_preimage_collision')
  } else if (expected.exists) {
    await setAside(files, expected, {
      unavailable: 'selective_recovery_preimage_quarantine_unavailable',
      race: 'selective_recovery_preimage_race',
    })
  }
  const kind = expected.exists ? 'replace' : 'create'
  await moveFile(fs, staging!, target, `selective_recovery_${kind}_publication_unavailable`)
}

/** Only hides the file. Committing the change deletes it. */
export async function publishDelete({ expected }: PullDeleteMutation, files: OperationFiles): Promise<void> {
  if (!expected.exists) return
  await setAside(files, expected, {
    unavailable: 'selective_recovery_delete_quarantine_unavailable',
    race: 'selective_recovery_delete_race',
  })
}

export async function publishRename(mutation: PullRenameMutation, files: OperationFiles): Promise<void> {
  const { fs, target, renaming } = files
  const source = files.source!
  if (isCaseOnlyRename(mutation)) {
    if (await fs.exists(renaming!)) refuse('selective_recovery_case_rename_collision')
    if (!(await fs.isSameFile?.(source, target))) refuse('selective_recovery_case_rename_identity_changed')
    await moveFile(fs, source, renaming!, 'selective_recovery_case_rename_publication_unavailable')
    await moveFile(fs, renaming!, target, 'selective_recovery_case_rename_publication_unavailable')
  } else if (mutation.expectedTarget.exists) {
    await fs.rename(source, target)
  } else {
    await moveFile(fs, source, target, 'selective_recovery_rename_publication_unavailable')
  }
}
