import { Minus, Square, X } from 'lucide-react'
import type { CSSProperties, ReactNode } from 'react'
import { shellController } from '#core/controllers/index.ts'
import { isMacPlatform } from '#core/ports/index.ts'
import { getOnboardingPalette, OnboardingBackdrop, OnboardingStepHeader, paletteVariables } from '#core/ui/first-run/index.ts'
import { Icon, useIsMobile } from '#core/ui/index.ts'
import './first-run-frame.css'

interface FirstRunFrameProps {
  label: string
  /** In per cent. */
  progress: number
  mode?: 'light' | 'dark'
  accent?: string
  children: ReactNode
}

/** What stands around each step of the first run. */
export function FirstRunFrame({ label, progress, mode = 'dark', accent, children }: FirstRunFrameProps) {
  const isNarrow = useIsMobile()
  return (
    <div className="first-run" style={paletteVariables(getOnboardingPalette(mode, accent)) as CSSProperties}>
      <OnboardingBackdrop mode={mode} />
      <div className="drag-strip" data-drag-region />
      <OnboardingStepHeader label={label} progress={progress} />
      {!isMacPlatform() && !isNarrow && (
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
      )}
      <main key={label} className="yorv-fade-up">
        {children}
      </main>
    </div>
  )
}
