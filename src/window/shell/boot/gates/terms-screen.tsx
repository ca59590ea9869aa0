import { useEffect, useEffectEvent, useState } from 'react'
import { hapticLight, isMacPlatform, isNativeMobile, shellController } from '#core/platform/index.ts'
import { settingsService } from '#core/settings/index.ts'
import { HAS_ANALYTICS } from '#core/telemetry/index.ts'
import { OnboardingBackdrop, OnboardingButton } from '#core/ui/first-run/index.ts'
import { Checkbox, useIsMobile } from '#core/ui/index.ts'
import { WindowButtons } from '#core/ui/parts/window-buttons.tsx'
import { PRODUCT_LINKS } from '#shared/product-links.ts'
import { TERMS_VERSION } from '../start-up.ts'
import './gates.css'

export const TERMS_SECTIONS = [
  { title: 'Your files', body: 'Notes stay on your device. You are responsible for backups.' },
  {
    isAnalytics: true,
    title: 'Usage analytics',
    body: 'Accepting enables anonymous, aggregate product analytics. Note content, titles, and file paths are never sent. Turn analytics off anytime in Settings.',
  },
]

/** Users who accepted earlier terms may have switched analytics off since, so they aren't asked again. */
const offersAnalytics = () => HAS_ANALYTICS && !settingsService.get('advanced.termsAcceptedVersion')

export default function TermsScreen({ onAccept }: { onAccept(): void }) {
  const [isTicked, setTicked] = useState(false)
  const isNarrow = useIsMobile()
  const [asksForAnalytics] = useState(offersAnalytics)
  const { terms } = PRODUCT_LINKS
  // Without terms to read, the user can't accept them.
  const consent = terms ? 'I accept the Terms of Use' : 'I understand'

  function accept() {
    if (!isTicked) return
    settingsService.setSetting('advanced.termsAcceptedVersion', TERMS_VERSION)
    if (asksForAnalytics) settingsService.setSetting('privacy.analyticsEnabled', true)
    onAccept()
  }
  const press = useEffectEvent((event: KeyboardEvent) => {
    // A focused link or button takes the key for itself.
    if (event.key === 'Enter' && !(event.target instanceof Element && event.target.closest('button'))) accept()
  })
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => press(event)
    addEventListener('keydown', onKeyDown)
    return () => removeEventListener('keydown', onKeyDown)
  }, [])

  return (
    <div className="terms-screen" dir="ltr" lang="en" data-drag-region>
      <OnboardingBackdrop />
      {!isMacPlatform() && !isNativeMobile() && <WindowButtons />}
      <main>
        <small>{terms ? 'Terms and privacy' : 'Good to know'}</small>
        <h1>Before you start.</h1>
        {TERMS_SECTIONS.filter(({ isAnalytics }) => asksForAnalytics || !isAnalytics).map(({ title, body }) => (
          <section key={title}>
            <h2>{title}</h2>
            <p>{body}</p>
          </section>
        ))}
        {terms && (
          <button type="button" className="link" onClick={() => shellController.openExternal(terms)}>
            Read the full Terms of Use
          </button>
        )}
        <label>
          <Checkbox
            autoFocus
            label={consent}
            checked={isTicked}
            onChange={(ticked) => {
              void hapticLight()
              setTicked(ticked)
            }}
          />
          {consent}
        </label>
        <OnboardingButton full={isNarrow} disabled={!isTicked} onClick={accept}>
          Continue
        </OnboardingButton>
      </main>
    </div>
  )
}
