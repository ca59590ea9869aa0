import { create } from 'zustand'
import type { SettingCategoryId } from '#shared/settings/index.ts'
import type { LoadComponent } from './lazy-component.ts'
import { createSlot } from './slot.ts'

export interface SettingsPageProps {
  /** Opens the Account category. */
  onGoToAccount(): void
}

/** A feature's page replaces the generated rows of a settings category. */
export const settingsPages = createSlot<{ id: SettingCategoryId; load: LoadComponent<SettingsPageProps> }>()

/** The sync account, written by the owner of the session. Some builds have no service for it. */
export const signInStore = create(() => ({ isSignedIn: false, hasService: false }))
