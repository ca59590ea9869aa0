let vaultDir: string | null = null

export const getRuntimeVaultDir = (): string | null => vaultDir

/** Takes effect at the next call of whoever asks: nothing keeps a copy. */
export function setRuntimeVaultDir(folder: string | null): void {
  vaultDir = folder
}
