import { create } from 'zustand'
import type { SettingCategoryId } from '#shared/settings/index.ts'
import type { LoadComponent } from './lazy-component.ts'
import { createSlot } from './slot.ts'

export interface SettingsPageProps {
  /** Shows the Account category. */
  onGoToAccount(): void
}

/** A feature's own page takes the place of the rows of a category. */
export const settingsPages = createSlot<{ id: SettingCategoryId; load: LoadComponent<SettingsPageProps> }>()

/** Whether somebody is signed in to the sync account; kept by whoever holds the session. */
export const signInStore = create<{ isSignedIn: boolean }>(() => ({ isSignedIn: false }))
