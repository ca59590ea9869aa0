import { isAtOrBelow, isLockedFilePath } from '#shared/paths/index.ts'
import { appStore } from './app-store.ts'

/** Whether a file can be read: it is not protected, or its password was given. */
export const isUnlocked = (path: string, roots = appStore.getState().unlockedProtectedRoots): boolean =>
  !isLockedFilePath(path) || roots.some((root) => isAtOrBelow(path, root))
