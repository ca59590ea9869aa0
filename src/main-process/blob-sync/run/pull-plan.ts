import type { LocalPathState, PullPlan } from './types.ts'

export const emptyPullPlan = (): PullPlan => ({
  downloaded: [],
  locallyDeleted: [],
  localDeletionPlans: [],
  renamed: [],
  quarantinedPaths: [],
  conflicts: [],
  remoteDuplicates: [],
  remoteDeletes: [],
  failed: [],
  stateUpserts: [],
  stateDeletes: [],
  liveRemotePaths: [],
  protectedHere: [],
  outdated: [],
})

export const ABSENT: LocalPathState = { exists: false, hash: null }

export const stateOfHash = (hash: string | null | undefined): LocalPathState => (hash ? { exists: true, hash } : ABSENT)

/** The private folder's files are written by the program alone: the newer version wins, and no copy is made. */
export const isPrivatePath = (path: string): boolean => /^\/?\.yorv\//.test(path)

export function addFailure({ failed }: Pick<PullPlan, 'failed'>, path: string, code: string): void {
  if (!failed.some((failure) => failure.path === path && failure.code === code)) failed.push({ path, code })
}

/** What moved to a path that another file has left is not deleted there. */
export function dropOverwrittenDeletes(plan: PullPlan): void {
  const written = new Set(plan.stateUpserts.map(({ state }) => state.file_path))
  plan.stateDeletes = plan.stateDeletes.filter(({ path }) => !written.has(path))
}
