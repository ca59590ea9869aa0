import type { SessionContext } from './session-context.ts'
import { wsTransport, type WsTransport } from '../blob/transport/ws-transport.ts'
import { createReconnectCatchup } from './reconnect-catchup.ts'

export type RealtimeConnection = ReturnType<typeof createRealtimeConnection>

/** The window's one live connection to the service, and the syncs that follow from it. */
export function createRealtimeConnection({ get, set, port }: Pick<SessionContext, 'get' | 'set' | 'port'>) {
  const catchup = createReconnectCatchup()
  let current: { transport: WsTransport; vaultId: string | null } | null = null
  /** The caller that asked for the connection asks for the sync as well. */
  let skipsNextSync = false

  const syncSoon = () => get().scheduleAutoSync('ws-ping')
  const open = (transport: WsTransport) =>
    transport.connect().catch((error: unknown) => {
      if (current?.transport === transport) console.warn('[sync] ws connect failed:', error)
    })

  function resetCatchup() {
    catchup.reset()
    set({ wsReconnectExhausted: false, wsReconnectExhaustedAt: null })
  }

  function disconnect() {
    const closing = current
    current = null
    closing?.transport.disconnect()
    set({ wsConnectionState: 'disconnected' })
  }

  return {
    isAllowed: () => port().canUseRealtime?.() ?? true,
    disconnect,
    resetCatchup,
    completeCatchup: catchup.completeHttpCatchup,
    skipNextSync: (skips: boolean) => void (skipsNextSync = skips),

    connect(workerUrl: string, vaultId: string | null): void {
      if (current?.vaultId === vaultId && current.transport.state !== 'disconnected') return
      disconnect()
      const transport = wsTransport({
        workerUrl,
        vaultId,
        getSessionToken: () => get().session?.sessionToken,
        events: {
          onConnectionChange(wsConnectionState) {
            if (current?.transport !== transport) return
            const previous = get().wsConnectionState
            set({ wsConnectionState })
            if (wsConnectionState !== 'connected') return
            resetCatchup()
            if (!skipsNextSync && previous !== 'connected') syncSoon()
            skipsNextSync = false
          },
          onBlobChanged: syncSoon,
          onBlobDeleted: syncSoon,
          onStateChanged: syncSoon,
          onReconnectExhausted: () =>
            void catchup.onReconnectExhausted({
              now: Date.now,
              setExhausted: (at) => set({ wsReconnectExhausted: true, wsReconnectExhaustedAt: at }),
              scheduleHttpCatchup: syncSoon,
            }),
        },
      })
      current = { transport, vaultId }
      void open(transport)
    },

    /** The next attempt may be some seconds away. */
    tryNow(): void {
      if (current?.transport.state !== 'reconnecting') return
      current.transport.resetReconnectAttempts()
      void open(current.transport)
    },
  }
}
