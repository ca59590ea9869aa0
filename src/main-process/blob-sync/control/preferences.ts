/** The preferences of the index, where sync keeps what must outlast the program. */
export interface SyncPreferences {
  getPreference(key: string): string | null
  setPreference(key: string, value: string): Promise<void>
}
