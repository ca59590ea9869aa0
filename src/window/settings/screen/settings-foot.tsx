import { MessageCircle, MessagesSquare } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { APP_VERSION } from '#core/app-version.ts'
import { shellController } from '#core/platform/shell-controller.ts'
import { useTranslation } from '#core/language/index.ts'
import { settingsService } from '#core/settings/index.ts'
import { AppLogo, Button, IconButton, Spinner } from '#core/ui/index.ts'
import type { UpdateState } from '#shared/channels/system.ts'
import { PRODUCT_LINKS } from '#shared/product-links.ts'

const tapsToSwitch = 5
const tapMs = 2000

function useUpdateState(): [UpdateState | null, () => void] {
  const [state, setState] = useState<UpdateState | null>(null)
  useEffect(() => {
    let shown = true
    settingsService.getUpdateState().then(
      (first) => shown && setState(first),
      () => {},
    )
    const stop = settingsService.onUpdateStateChanged((next) => setState(next))
    return () => {
      shown = false
      stop?.()
    }
  }, [])
  const check = () =>
    void settingsService.checkForUpdates().then(
      (next) => next?.status && setState(next),
      () => {},
    )
  return [state, check]
}

function UpdateStatus({ state, onCheck }: { state: UpdateState; onCheck(): void }) {
  switch (state.status) {
    case 'checking':
    case 'available':
      return (
        <span className="busy">
          <Spinner />
          {state.status === 'checking' ? 'Checking…' : 'Downloading…'}
        </span>
      )
    case 'not-available':
      return <span>Up to date</span>
    case 'error':
      return (
        <button type="button" data-tip={state.error || 'Check failed'} onClick={onCheck}>
          Retry check
        </button>
      )
    case 'unsupported':
    case 'downloaded':
    default:
      return (
        <button type="button" onClick={onCheck}>
          Check for updates
        </button>
      )
  }
}

export function SettingsFoot({ isDevMode, onToggleDevMode }: { isDevMode: boolean; onToggleDevMode(): void }) {
  const { t } = useTranslation('settings')
  const [update, checkForUpdates] = useUpdateState()
  const taps = useRef(0)
  const { website, reddit, discord } = PRODUCT_LINKS
  const open = (url: string) => void shellController.openExternal(url)
  const maker = (
    <>
      <AppLogo size={14} />
      Yorv
    </>
  )

  function tap() {
    taps.current++
    if (taps.current === tapsToSwitch) {
      taps.current = 0
      onToggleDevMode()
    } else setTimeout(() => void (taps.current = 0), tapMs)
  }
  return (
    <footer>
      {(reddit || discord) && (
        <div className="community">
          <span>{t('joinCommunity', 'Join the community')}</span>
          {reddit && <IconButton small icon={MessageCircle} label="Reddit" onClick={() => open(reddit)} />}
          {discord && <IconButton small icon={MessagesSquare} label="Discord" onClick={() => open(discord)} />}
        </div>
      )}
      {update?.status === 'downloaded' && (
        <div className="update">
          New version {update.newVersion && `v${update.newVersion.replace(/^v/, '')}`} ready
          <Button kind="main" onClick={() => void settingsService.installUpdate()}>
            Restart to Update
          </Button>
        </div>
      )}
      <div className="version">
        {website ? (
          <button
            type="button"
            className="maker"
            onClick={() => open(`${website}?utm_source=yorv&utm_medium=settings&utm_campaign=footer`)}
          >
            {maker}
          </button>
        ) : (
          <span className="maker">{maker}</span>
        )}
        <i>·</i>
        <button
          type="button"
          className={isDevMode ? 'dev' : ''}
          data-tip={isDevMode ? 'Dev mode enabled - tap to disable' : undefined}
          data-repeats
          onClick={tap}
        >
          v{APP_VERSION}
          {isDevMode && ' (dev)'}
        </button>
        {update && update.status !== 'unsupported' && update.status !== 'downloaded' && (
          <>
            <i>·</i>
            <UpdateStatus state={update} onCheck={checkForUpdates} />
          </>
        )}
      </div>
    </footer>
  )
}
