import { lazy, type ComponentType } from 'react'
import { create } from 'zustand'
import type { SettingCategoryId } from '#shared/settings/index.ts'

export interface SettingsPageProps {
  /** Shows the Account category. */
  onGoToAccount(): void
}

type Page = ComponentType<SettingsPageProps>

const pages = new Map<string, { Page: Page }>()

/** A feature's own page takes the place of the rows of a category; it is fetched when first shown. */
export const registerSettingsPage = (category: SettingCategoryId, load: () => Promise<{ default: Page }>) =>
  void pages.set(category, { Page: lazy(load) })

export const settingsPageFor = (category: string) => pages.get(category)

/** Whether somebody is signed in to the sync account; kept by whoever holds the session. */
export const signInStore = create<{ isSignedIn: boolean }>(() => ({ isSignedIn: false }))
