/** Returns whether it has refreshed anything. */
export type RefreshHandler = (vaultPath: string, paths?: string[]) => boolean | Promise<boolean>

export function createRefreshBus() {
  const handlers = new Set<{ handler: RefreshHandler }>()
  return {
    subscribe(handler: RefreshHandler): () => void {
      const entry = { handler }
      handlers.add(entry)
      return () => void handlers.delete(entry)
    },
    /** Call this after sync has changed files of the vault. Without `paths`, any file may have changed. */
    async refresh(vaultPath: string, paths?: string[]): Promise<boolean> {
      let refreshed = false
      for (const { handler } of handlers) if (await handler(vaultPath, paths)) refreshed = true
      return refreshed
    },
  }
}

export const refreshBus = createRefreshBus()
