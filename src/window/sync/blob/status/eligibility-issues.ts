import type { EligibilityReport, SkipReason, SkipRecord } from '#shared/sync/service/index.ts'

/** Files that nobody expects to be synced. */
const EXPECTED: readonly SkipReason[] = ['hidden-path', 'system-directory', 'unsupported-type']

/** A report may list thousands of files, and its issues are asked for at every change of the state. */
const collected = new WeakMap<EligibilityReport, SkipRecord[]>()

/** What keeps files from being synced, once each. */
export function collectEligibilityIssues(report: EligibilityReport | null | undefined): SkipRecord[] {
  if (!report) return []
  const issues = collected.get(report) ?? collect(report)
  collected.set(report, issues)
  return issues
}

function collect({ local, remote, deletionInferenceBlocked }: EligibilityReport): SkipRecord[] {
  const subtrees = local.incompleteSubtrees.map(
    (subtree) => ({ ...subtree, side: 'local', scope: 'subtree' }) satisfies SkipRecord,
  )
  const known = new Set<string>()
  return [...local.skipped, ...subtrees, ...remote.skipped, ...deletionInferenceBlocked].filter(
    ({ path, reason, side, scope }) => {
      const key = JSON.stringify([path, reason, side, scope])
      if (EXPECTED.includes(reason) || known.has(key)) return false
      known.add(key)
      return true
    },
  )
}
