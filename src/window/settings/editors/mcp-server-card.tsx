import { CircleCheck, Copy, KeyRound, RotateCw } from 'lucide-react'
import { useCallback, useEffect, useRef, useState } from 'react'
import { copyToClipboard } from '#core/platform/index.ts'
import { findAppBridge } from '#core/runtime/index.ts'
import { trackEvent } from '#core/telemetry/track-event.ts'
import { confirmAction, Button, Icon, Spinner, Switch } from '#core/ui/index.ts'
import type { McpStatus } from '#shared/channels/local-models.ts'
import './mcp-server-card.css'

const pollMs = 2000
const askAgainMs = 500

interface McpServerCardProps {
  enabled: boolean
  onChange(enabled: boolean): void
}

/** The last state stays until there is an answer. */
const askStatus = async () =>
  findAppBridge()
    ?.yorvMcpStatus?.()
    .catch(() => undefined)

/** Lets AI programs of this computer read the vault. The access token never comes to the page. */
export function McpServerCard({ enabled, onChange }: McpServerCardProps) {
  const [status, setStatus] = useState<McpStatus | null>(null)
  const [notice, setNotice] = useState('')
  const again = useRef(0)

  const refresh = useCallback(() => askStatus().then((answer) => answer && setStatus(answer)), [])
  useEffect(() => {
    void refresh()
    const poll = setInterval(refresh, pollMs)
    return () => {
      clearInterval(poll)
      clearTimeout(again.current)
    }
  }, [refresh])

  const state = status?.state
  const hasKeystore = status?.keychainAvailable === true

  function toggle() {
    if (!enabled && !hasKeystore) return
    onChange(!enabled)
    setStatus((now) => now && { ...now, state: enabled ? 'disabled' : 'starting' })
    trackEvent(enabled ? 'yorv_mcp_server_disabled' : 'yorv_mcp_server_enabled')
    again.current = window.setTimeout(refresh, askAgainMs)
  }
  async function act(
    member: 'yorvMcpCopyToken' | 'yorvMcpRegenerateToken',
    done: string,
    failed: string,
    event: string,
  ) {
    try {
      const answer = await findAppBridge()?.[member]?.()
      setNotice(answer?.success ? done : answer?.error || failed)
      if (answer?.success) trackEvent(event)
    } catch {
      setNotice(failed)
    }
  }
  async function copyUrl() {
    const isCopied = await copyToClipboard(status!.endpoint)
    setNotice(isCopied ? 'Endpoint copied' : 'Endpoint could not be copied')
  }
  async function rotate() {
    const question = {
      title: 'Regenerate access token?',
      text: 'Regenerate the MCP access token? Existing client connections will need the new token.',
      action: 'Regenerate',
    }
    if (await confirmAction(question))
      await act(
        'yorvMcpRegenerateToken',
        'Access token regenerated',
        'Token could not be regenerated',
        'yorv_mcp_token_regenerated',
      )
  }

  return (
    <div className="mcp-server">
      <header>
        <div>
          <b>
            Read-only local server
            {state === 'running' && <Icon of={CircleCheck} />}
          </b>
          <small>{state === 'running' ? `Listening on 127.0.0.1:${status!.port}` : 'Disabled by default'}</small>
        </div>
        {state === 'starting' && <Spinner />}
        <Switch
          label={enabled ? 'Disable Yorv MCP server' : 'Enable Yorv MCP server'}
          checked={enabled}
          disabled={state === 'starting' || (!enabled && !hasKeystore)}
          onChange={toggle}
        />
      </header>
      {state === 'running' && (
        <div className="acts">
          <Button icon={Copy} onClick={() => void copyUrl()}>
            Copy URL
          </Button>
          <Button
            icon={KeyRound}
            onClick={() =>
              void act('yorvMcpCopyToken', 'Access token copied', 'Token could not be copied', 'yorv_mcp_token_copied')
            }
          >
            Copy token
          </Button>
          <Button icon={RotateCw} onClick={() => void rotate()}>
            Rotate
          </Button>
        </div>
      )}
      <p>
        Exposes list, search, and read tools only. Password-protected notes and Yorv internal files are excluded.
        Clients read whichever vault is open, and must send the copied token as a Bearer token.
      </p>
      {!hasKeystore && <p className="warning">An OS keychain is required to protect the access token.</p>}
      {status?.error && <p className="failed">{status.error}</p>}
      {notice && <p role="status">{notice}</p>}
    </div>
  )
}
