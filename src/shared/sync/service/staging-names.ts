import { fittingStem } from '#shared/paths/index.ts'

const OPERATION_ID = /^[0-9a-f]{64}$/i

const PULL_STAGING = /\/\.[^/]+\.yorv-pull-[0-9a-f]{24}\.tmp$/i
const RECOVERY_QUARANTINE = /\/\.[^/]+\.yorv-recovery-[0-9a-f]{24}\.(preimage|postimage|rename)$/i

const rooted = (path: string) => `/${path.replaceAll('\\', '/').replace(/^\/+/, '')}`

/** Both functions accept relative and absolute paths. */
export const isPullStagingPath = (path: string): boolean => PULL_STAGING.test(rooted(path))
export const isRecoveryQuarantinePath = (path: string): boolean => RECOVERY_QUARANTINE.test(rooted(path))

function splitPath(path: string) {
  const slash = path.lastIndexOf('/')
  return { folder: path.slice(0, Math.max(slash, 0)), name: path.slice(slash + 1) }
}

const hiddenName = (name: string, end: string) => `.${fittingStem(name, `.${end}`)}${end}`

/** The hidden file beside its target that a pulled file is written to first. */
export function pullStagingPath(logicalPath: string, operationId: string): string {
  if (!OPERATION_ID.test(operationId)) throw new Error('Invalid sync pull operation identity')
  const { folder, name } = splitPath(logicalPath)
  const path = `${folder}/${hiddenName(name, `.yorv-pull-${operationId.slice(0, 24)}.tmp`)}`
  if (path.toLowerCase() === logicalPath.toLowerCase()) throw new Error('Sync pull staging path aliases its target')
  return path
}

const quarantinePath = (suffix: 'preimage' | 'postimage' | 'rename') => (logicalPath: string, operationId: string) => {
  if (!OPERATION_ID.test(operationId)) throw new Error('Invalid selective recovery operation identity')
  const { folder, name } = splitPath(logicalPath)
  if (!name) throw new Error('Invalid selective recovery path')
  return `${folder}/${hiddenName(name, `.yorv-recovery-${operationId.slice(0, 24)}.${suffix}`)}`
}

/** Recovery keeps a file at these paths: its old version, its new version, and the file while it is being renamed. */
export const recoveryPreimagePath = quarantinePath('preimage')
export const recoveryPostimagePath = quarantinePath('postimage')
export const recoveryRenamePath = quarantinePath('rename')
