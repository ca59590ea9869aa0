import type { CSSProperties, ReactNode } from 'react'
import { isMacPlatform, isNativeMobile } from '#core/platform/index.ts'
import { getOnboardingPalette, OnboardingBackdrop, paletteVariables } from '#core/ui/first-run/index.ts'
import { WindowButtons } from '#core/ui/parts/window-buttons.tsx'
import './first-run-ground.css'

interface FirstRunGroundProps {
  mode?: 'light' | 'dark'
  accent?: string
  children: ReactNode
}

/** The window while there is no workspace yet. */
export function FirstRunGround({ mode = 'dark', accent, children }: FirstRunGroundProps) {
  const palette = paletteVariables(getOnboardingPalette(mode, accent)) as CSSProperties
  return (
    // These screens are in English in every language, which the `lang` attribute tells screen readers.
    <div className="first-run" dir="ltr" lang="en" style={palette}>
      <OnboardingBackdrop mode={mode} />
      <div className="drag-strip" data-drag-region />
      {!isMacPlatform() && !isNativeMobile() && <WindowButtons className="first-run-buttons" style={palette} />}
      {children}
    </div>
  )
}
