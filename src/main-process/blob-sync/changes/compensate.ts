import { adoptNoteFile } from '../../vault/note-texts/index.ts'
import type { PullDeleteMutation, PullRenameMutation, PullWriteMutation } from '../run/types.ts'
import { ABSENT, desiredPostimageState, sameFileState } from './local-mutations.ts'
import { holds, moveFile, type OperationFiles } from './publish.ts'
import { isCaseOnlyRename, readFileState } from './recovery-records.ts'
import type { RecoveryOperation } from './types.ts'

/**
 * Puts back what a path held before a change that was not committed. False when the path holds something else by now:
 * it is left as it is, for the user to look at.
 */
export async function compensate(operation: RecoveryOperation, files: OperationFiles): Promise<boolean> {
  const { mutation } = operation
  if (mutation.kind !== 'rename') return undoChange(operation, mutation, files)
  return isCaseOnlyRename(mutation) ? undoCaseOnlyRename(mutation, files) : undoRename(mutation, files)
}

async function undoChange(
  { stageClaimedAt }: RecoveryOperation,
  mutation: PullWriteMutation | PullDeleteMutation,
  files: OperationFiles,
): Promise<boolean> {
  const { fs, target, staging, preimage, postimage } = files
  const { expected } = mutation
  const isStaged = staging !== null && (await fs.exists(staging))
  const isSetAside = preimage !== null && (await fs.exists(preimage))
  const now = await readFileState(fs, target)

  // A write moves its staging file, and a deletion the old one. Without that, all at the path is the user's.
  const isUntouched =
    !isSetAside && (mutation.kind === 'delete' ? now.exists : isStaged || stageClaimedAt === undefined)
  if (isUntouched || sameFileState(now, expected)) return true

  const restore = async () => {
    await moveFile(fs, preimage!, target, 'selective_recovery_restore_publication_unavailable')
    adoptNoteFile(target)
    return holds(fs, target, expected)
  }
  const canRestore = !expected.exists || (await holds(fs, preimage, expected))
  if (!canRestore) return false
  if (!now.exists) return restore()
  if (!sameFileState(now, desiredPostimageState(mutation))) return false
  await moveFile(fs, target, postimage!, 'selective_recovery_postimage_quarantine_unavailable')
  if (!(await holds(fs, postimage, now))) {
    await fs.renameNoReplace!(postimage!, target)
    return false
  }
  return !expected.exists || restore()
}

async function undoRename(mutation: PullRenameMutation, files: OperationFiles): Promise<boolean> {
  const { fs, target } = files
  const source = files.source!
  const { expectedSource, expectedTarget } = mutation
  const [from, to] = await Promise.all([readFileState(fs, source), readFileState(fs, target)])
  const isMoved = !expectedTarget.exists && sameFileState(to, desiredPostimageState(mutation))
  if (isMoved && sameFileState(from, expectedSource) && (await fs.isSameFile?.(source, target))) {
    await fs.deleteFile(target)
    return (await holds(fs, source, expectedSource)) && !(await fs.exists(target))
  }
  if (sameFileState(from, expectedSource) && sameFileState(to, expectedTarget)) return true
  if (from.exists || !isMoved) return false
  await moveFile(fs, target, source, 'selective_recovery_rename_restore_unavailable')
  adoptNoteFile(source)
  return holds(fs, source, expectedSource)
}

async function undoCaseOnlyRename(mutation: PullRenameMutation, files: OperationFiles): Promise<boolean> {
  const { fs, target } = files
  const source = files.source!
  const renaming = files.renaming!
  if (!fs.isSameFile) return false
  const content = desiredPostimageState(mutation)
  const [from, to, between] = await Promise.all([source, target, renaming].map((path) => readFileState(fs, path)))
  if ([from!, to!, between!].some((state) => state.exists && !sameFileState(state, content))) return false
  const unavailable = 'selective_recovery_case_rename_restore_unavailable'

  if (!between!.exists) {
    if (!from!.exists || !to!.exists || !(await fs.isSameFile(source, target))) return false
    await moveFile(fs, source, renaming, unavailable)
  } else if (from!.exists || to!.exists) {
    const areOne =
      from!.exists && to!.exists && (await fs.isSameFile(source, target)) && (await fs.isSameFile(source, renaming))
    if (!areOne) return false
    await fs.deleteFile(source)
    if ((await fs.exists(source)) || (await fs.exists(target)) || !(await holds(fs, renaming, content))) return false
  }
  await moveFile(fs, renaming, source, unavailable)
  return (
    (await holds(fs, source, mutation.expectedSource)) &&
    (await holds(fs, target, mutation.expectedTarget)) &&
    (await holds(fs, renaming, ABSENT)) &&
    fs.isSameFile(source, target)
  )
}
