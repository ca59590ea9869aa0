let vaultDir: string | null = null

export const getRuntimeVaultDir = (): string | null => vaultDir

/** Callers read it each time, so a change takes effect at once. */
export function setRuntimeVaultDir(folder: string | null): void {
  vaultDir = folder
}
