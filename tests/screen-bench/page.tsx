import type { ComponentType } from 'react'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import '#core/ui/theme/index.css'
import { startTranslations } from '#core/language/index.ts'
import { setRuntimeVaultDir } from '#core/runtime/index.ts'
import { settingsService } from '#core/settings/index.ts'
import { UiRoot } from '#core/ui/ui-root.tsx'
import { appStore } from '#core/workspace/index.ts'

declare global {
  interface Window {
    /** Calls the fake bridge in the test's process. */
    askBridge(member: string, args: unknown[]): Promise<unknown>
    screenPage: {
      /** When it is done, the screen has been rendered and hears what the main process sends. */
      show(path: string, component: string, props: object, vaultPath: string): Promise<void>
      /** An event that the fake bridge sends. */
      receive(member: string, payload: unknown[]): void
    }
  }
}

const modules = import.meta.glob<Record<string, ComponentType>>([
  '/src/window/**/*.tsx',
  '!**/*.test.tsx',
  '!/src/window/main.tsx',
])
const subscriptions: Promise<unknown>[] = []
const listeners = new Map<string, Set<(...payload: unknown[]) => void>>()

const bridge = new Proxy(
  { getPlatform: () => 'linux', getPathForFile: () => '' },
  {
    get(own, member: string) {
      if (member in own) return own[member as keyof typeof own]
      if (!/^on[A-Z]/.test(member)) return (...args: unknown[]) => window.askBridge(member, args)
      return (listener: (...payload: unknown[]) => void) => {
        if (!listeners.has(member)) subscriptions.push(window.askBridge(member, []))
        const all = listeners.get(member) ?? new Set()
        listeners.set(member, all.add(listener))
        return () => all.delete(listener)
      }
    },
  },
)
Object.assign(window, { appBridge: bridge })

window.screenPage = {
  async show(path, component, props, vaultPath) {
    setRuntimeVaultDir(vaultPath)
    appStore.setState({ vaultPath })
    await Promise.all([startTranslations(), settingsService.load()])
    const Screen = (await modules[`/src/window/${path}`]?.())?.[component]
    if (!Screen) throw new Error(`src/window/${path} exports no ${component}`)
    const root = createRoot(document.getElementById('root')!)
    flushSync(() =>
      root.render(
        <UiRoot>
          <Screen {...props} />
        </UiRoot>,
      ),
    )
    await Promise.all(subscriptions)
  },
  receive: (member, payload) => listeners.get(member)?.forEach((listener) => listener(...payload)),
}
