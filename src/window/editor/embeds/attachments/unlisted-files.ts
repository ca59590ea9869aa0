import { getShellPort } from '#core/platform/index.ts'
import { findAppBridge, getRuntimeVaultDir } from '#core/runtime/index.ts'
import { uiController } from '#core/workspace/ui-controller.ts'
import { vaultFileUrl } from '#shared/asset-address.ts'
import { pathBelow } from '#shared/paths/index.ts'

/**
 * Finds a file of a kind that the vault's list lacks, such as a film or a letter. Returns its path from the vault's top,
 * or null if there is none.
 */
export async function findUnlisted(target: string, notePath: string | null): Promise<string | null> {
  const vault = getRuntimeVaultDir()
  const path = await findAppBridge()?.findUnlistedFile?.(target, notePath)
  return vault && path ? pathBelow(path, vault) : null
}

/** Opens such a file in its program. Returns false if there is none. */
export async function openUnlisted(target: string, notePath: string | null): Promise<boolean> {
  const file = await findUnlisted(target, notePath)
  if (file === null) return false
  const opened = await getShellPort().openExternal?.(vaultFileUrl(file))
  if (opened === false) uiController.showToast(`Could not open "${target}"`, 'error')
  return true
}
