import { useEffect } from 'react'
import { accountSession, type AccountSession } from '#core/registry/account-session.ts'
import { findAppBridge } from '#core/runtime/index.ts'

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
        deepLinkHandler.handle({ data: (data ?? {}) as DeepLinkPayload, openAccountSettings, ...accountSession() }),
      ),
    [openAccountSettings],
  )
}
