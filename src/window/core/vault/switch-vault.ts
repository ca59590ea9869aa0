/** The steps of a switch, in their order. */
export interface SwitchVaultSteps<Entry> {
  pathExists(path: string): Promise<boolean>
  showMissingVault(): void
  beginSetup(): void
  stopWatching(): Promise<unknown>
  clearEditorStates(): void
  keepTabs(): Promise<unknown>
  clearSession(): Promise<unknown>
  forceReindex(): Promise<unknown>
  resetAppState(): void
  resetEditorPanels(): void
  resetTasks(): void
  setVaultPath(path: string): Promise<unknown>
  /** Opens the tabs that the vault had when it was last closed. */
  restoreTabs(): Promise<unknown>
  markOnboardingComplete(): void
  scan(path: string): Promise<Entry[]>
  replaceNotes(entries: Entry[]): void
  onScanError(error: unknown): void
  /** Goes back to the old vault when the index still holds it. */
  resumeOldVault(): Promise<unknown>
}

export type SwitchVaultResult =
  | { success: true }
  | { success: false; reason: 'missing' | 'busy' | 'refused' | 'unsaved' }

/**
 * Nothing of the old vault may reach the new one: its tabs, its index rows and its texts are gone before the new
 * folder is read. `whileSaved` runs the steps with every text on the disk and no editor writing.
 */
export async function switchVault<Entry>(
  path: string,
  steps: SwitchVaultSteps<Entry>,
  whileSaved: (work: () => Promise<void>) => Promise<boolean>,
): Promise<SwitchVaultResult> {
  if (!(await steps.pathExists(path))) {
    steps.showMissingVault()
    return { success: false, reason: 'missing' }
  }

  const leftOldVault = await whileSaved(async () => {
    steps.beginSetup()
    try {
      await steps.stopWatching()
      steps.clearEditorStates()
      await steps.keepTabs()
      await steps.clearSession()
      await steps.forceReindex()
    } catch (error) {
      await steps.resumeOldVault()
      throw error
    }
    steps.resetAppState()
    steps.resetEditorPanels()
    steps.resetTasks()
    await steps.setVaultPath(path)
    // Not only once the files are listed: who leaves the vault before would lose them.
    await steps.restoreTabs()
    steps.markOnboardingComplete()
  })
  if (!leftOldVault) return { success: false, reason: 'unsaved' }

  try {
    steps.replaceNotes(await steps.scan(path))
  } catch (error) {
    steps.onScanError(error)
  }
  return { success: true }
}
