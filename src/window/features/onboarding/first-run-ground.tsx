import { Minus, Square, X } from 'lucide-react'
import type { CSSProperties, ReactNode } from 'react'
import { isMacPlatform, shellController } from '#core/platform/index.ts'
import { getOnboardingPalette, OnboardingBackdrop, paletteVariables } from '#core/ui/first-run/index.ts'
import { Icon, useIsMobile } from '#core/ui/index.ts'
import './first-run-ground.css'

interface FirstRunGroundProps {
  mode?: 'light' | 'dark'
  accent?: string
  children: ReactNode
}

const WindowButtons = () => (
  <div className="first-run-buttons">
    <button type="button" aria-label="Minimize" onClick={() => void shellController.minimize()}>
      <Icon of={Minus} />
    </button>
    <button type="button" aria-label="Maximize" onClick={() => void shellController.maximize()}>
      <Icon of={Square} />
    </button>
    <button type="button" aria-label="Close" onClick={() => void shellController.close()}>
      <Icon of={X} />
    </button>
  </div>
)

/** The window while there is no workspace yet. */
export function FirstRunGround({ mode = 'dark', accent, children }: FirstRunGroundProps) {
  const isNarrow = useIsMobile()
  return (
    // Its texts are English in every language.
    <div
      className="first-run"
      dir="ltr"
      lang="en"
      style={paletteVariables(getOnboardingPalette(mode, accent)) as CSSProperties}
    >
      <OnboardingBackdrop mode={mode} />
      <div className="drag-strip" data-drag-region />
      {!isMacPlatform() && !isNarrow && <WindowButtons />}
      {children}
    </div>
  )
}
