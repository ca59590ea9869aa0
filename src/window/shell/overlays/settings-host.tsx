import { Suspense, useEffect } from 'react'
import { create } from 'zustand'
import { uiStore } from '#core/stores/index.ts'
import { SettingsModal } from '#settings/index.ts'

const useHost = create<{ isOpen: boolean; category?: string }>(() => ({ isOpen: false }))

export const openSettings = (category?: string) => useHost.setState({ isOpen: true, category })

/** Any screen may ask for the settings at a category. */
const takeRequest = () => {
  const { settingsRequest, clearSettingsRequest } = uiStore.getState()
  if (!settingsRequest) return
  clearSettingsRequest()
  openSettings(settingsRequest.category)
}

export function SettingsHost() {
  const { isOpen, category } = useHost()
  useEffect(() => uiStore.subscribe(takeRequest), [])
  if (!isOpen) return null
  return (
    <Suspense>
      <SettingsModal initialCategory={category} onClose={() => useHost.setState({ isOpen: false, category: undefined })} />
    </Suspense>
  )
}
