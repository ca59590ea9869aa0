import type { Windows } from './windows.ts'

export const LINK_SCHEME = 'yorv'

type AccountLink =
  | { type: 'confirm'; sessionToken: string }
  | { type: 'reset-password'; token: string }
  | { type: 'account' }

export type DeepLink = AccountLink | { type: 'acquisition'; handoff: string }

/** Codes and tokens that links may carry. */
export const LINK_VALUE = /^[A-Za-z0-9._-]{1,4096}$/

function parseDeepLink(text: string): DeepLink | null {
  let url: URL
  try {
    url = new URL(text)
  } catch {
    return null
  }
  if (url.protocol !== `${LINK_SCHEME}:`) return null
  const value = (name: string) => {
    const found = url.searchParams.get(name)
    return found !== null && LINK_VALUE.test(found) ? found : null
  }
  switch (url.host || url.pathname.replace(/^\/+/, '')) {
    case 'confirm': {
      const sessionToken = value('session')
      return sessionToken ? { type: 'confirm', sessionToken } : null
    }
    case 'reset-password': {
      const token = value('token')
      return token ? { type: 'reset-password', token } : null
    }
    case 'acquisition': {
      const handoff = value('handoff')
      return handoff ? { type: 'acquisition', handoff } : null
    }
    case 'account':
      return { type: 'account' }
    default:
      return null
  }
}

export const findDeepLink = (args: string[]) => args.find((argument) => argument.startsWith(`${LINK_SCHEME}://`))

export interface DeepLinkDependencies {
  windows: Pick<Windows, 'sendWhenReady' | 'showMainWindow'>
  handleAcquisitionHandoff(code: string): void
}

/** Opens what a link of the program's own scheme asks for, also when the link is what started the program. */
export const createDeepLinkHandler =
  ({ windows, handleAcquisitionHandoff }: DeepLinkDependencies) =>
  (url: string) => {
    try {
      const link = parseDeepLink(url)
      if (!link) return
      if (link.type === 'acquisition') handleAcquisitionHandoff(link.handoff)
      else windows.sendWhenReady('yorv-deep-link', link)
      windows.showMainWindow()
    } catch (error) {
      console.error('[main] failed to handle deep link URL', error)
    }
  }
