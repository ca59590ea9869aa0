import { useEffect } from 'react'
import { featureService } from '#core/registry/feature-services.ts'
import { findAppBridge } from '#core/runtime/index.ts'

/** What links to the program can do with the account. The sync code registers this service. */
interface AccountSession {
  completeConfirmation(sessionToken: string): unknown
  setPasswordResetToken(token: string): unknown
  fetchAccount(): unknown
}

declare module '#core/registry/feature-services.ts' {
  interface FeatureServices {
    'account-session': AccountSession
  }
}

interface DeepLinkPayload {
  type?: string
  sessionToken?: string
  token?: string
}

interface DeepLinkRequest extends Partial<AccountSession> {
  data: DeepLinkPayload
  openAccountSettings(): void
}

export const deepLinkHandler = {
  handle({
    data,
    completeConfirmation,
    setPasswordResetToken,
    openAccountSettings,
    fetchAccount,
  }: DeepLinkRequest): void {
    if (data.type === 'confirm' && data.sessionToken) completeConfirmation?.(data.sessionToken)
    else if (data.type === 'reset-password' && data.token) {
      setPasswordResetToken?.(data.token)
      openAccountSettings()
    } else if (data.type === 'account') {
      openAccountSettings()
      fetchAccount?.()
    }
  },
}

export function useDeepLinks(openAccountSettings: () => void): void {
  useEffect(
    () =>
      findAppBridge()?.onDeepLink?.((data) =>
        deepLinkHandler.handle({
          data: (data ?? {}) as DeepLinkPayload,
          openAccountSettings,
          ...featureService('account-session'),
        }),
      ),
    [openAccountSettings],
  )
}
