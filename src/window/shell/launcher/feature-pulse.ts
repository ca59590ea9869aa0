import { useState } from 'react'
import { APP_VERSION } from '#core/app-version.ts'
import { RELEASE_NOTES } from '#core/release-notes.ts'

/** The new features of each version. Their entries glow until the user has tried them. */
const FEATURE_PULSE_MAP: Record<string, readonly string[]> = {
  '2.3.2-beta': ['scratchpad', 'ai-summary', 'export', 'cursor-settings'],
  '2.2.0-beta': ['zen-mode', 'toolbox', 'visual-maps', 'bookmarks', 'wikilinks'],
  '2.0.0-beta': [
    'ask-brain',
    'semantic-search',
    'smart-connections',
    'weekly-digest',
    'vault-insights',
    'templates',
    'find-in-note',
  ],
}

const KEY = 'yorv-discovered-features'

export interface DiscoveredFeatures {
  version: string
  features: string[]
}

const getCurrentAppVersion = (): string => RELEASE_NOTES[0]?.version ?? APP_VERSION

function loadDiscoveredFeatures(): DiscoveredFeatures {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(KEY) ?? 'null')
    const { version, features } = (stored ?? {}) as Partial<DiscoveredFeatures>
    if (typeof version === 'string' && Array.isArray(features)) return { version, features }
  } catch (error) {
    console.error('[FeaturePulse] Failed to load discovered features:', error)
  }
  return { version: '', features: [] }
}

function saveDiscoveredFeatures(discovered: DiscoveredFeatures): void {
  try {
    localStorage.setItem(KEY, JSON.stringify(discovered))
  } catch (error) {
    console.error('[FeaturePulse] Failed to save discovered features:', error)
  }
}

export function isFeatureNew(id: string, current: string, discovered: () => DiscoveredFeatures): boolean {
  if (!FEATURE_PULSE_MAP[current]?.includes(id)) return false
  const { version, features } = discovered()
  return version !== current || !features.includes(id)
}

export function withDiscovered(
  { version, features }: DiscoveredFeatures,
  id: string,
  current: string,
): DiscoveredFeatures {
  return { version: current, features: [...new Set(version === current ? [...features, id] : [id])] }
}

export function useFeaturePulse(id: string) {
  const current = getCurrentAppVersion()
  const [shouldPulse, setPulse] = useState(() => isFeatureNew(id, current, loadDiscoveredFeatures))
  function dismiss() {
    if (!shouldPulse) return
    saveDiscoveredFeatures(withDiscovered(loadDiscoveredFeatures(), id, current))
    setPulse(false)
  }
  return { shouldPulse, dismiss }
}
