import type { Page } from 'playwright-core'
import { afterEach } from 'vitest'
import { createFakeBridge, type FakeBridge } from '#core/testing/fake-bridge.ts'
import { openIndexDatabase, type IndexDatabase } from '#main/database/index.ts'
import type { AppBridge } from '#shared/channels/index.ts'
import { testPage } from '#tests/pages/test-page.ts'

export interface ScreenOptions {
  /** The name of the component's export, if it isn't the default one. */
  component?: string
  /**
   * What the component is given, without functions. A screen that needs some is shown by a small component of the
   * test's own, in `name.fixture.tsx` beside the test.
   */
  props?: object
  /** Notes by their path in the vault, which is "/vault". */
  notes?: Record<string, string>
  settings?: Record<string, unknown>
  /** The screen takes the whole window, and looks how large it is when it opens. */
  fillsWindow?: boolean
  /** What the main process does when asked, where the fake bridge can't do it or the test wants something else. */
  answers?: Partial<AppBridge>
}

/** The vault and the main process behind a screen; they live in the test's process, where the test can look and act. */
export interface ScreenWorld extends FakeBridge {
  /** The index with its real tables, empty at first. */
  index: IndexDatabase
}

export interface ScreenBench {
  readonly page: Page
  /** Shows a component of src/window by itself, in a page and with an index of its own. */
  show(path: string, options?: ScreenOptions): Promise<ScreenWorld>
}

const VAULT = '/vault'

/**
 * Shows a single React screen in a page, without the program. Create one for all tests of a file: `const bench =
 * screenBench()`.
 */
export function screenBench(): ScreenBench {
  const shown = testPage()
  let world: ScreenWorld | undefined

  const sendToPage = (member: string, payload: unknown[]) =>
    // The page may be gone by now.
    void shown.page
      .evaluate(([name, values]) => window.screenPage.receive(name, values), [member, payload] as const)
      .catch(() => {})

  async function askBridge(member: string, args: unknown[]) {
    const bridge = world!.bridge as unknown as Record<string, (...args: unknown[]) => unknown>
    if (/^on[A-Z]/.test(member)) bridge[member]!((...payload: unknown[]) => sendToPage(member, payload))
    else return bridge[member]!(...args)
  }

  afterEach(async () => {
    await shown.page.goto('about:blank')
    world?.index.getDb().close()
    world = undefined
  })

  return {
    get page() {
      return shown.page
    },
    async show(path, { component = 'default', props = {}, notes = {}, settings, answers, fillsWindow } = {}) {
      const index = openIndexDatabase(':memory:')
      world = { ...createFakeBridge({ vaultPath: VAULT, notes, settings, index }), index }
      Object.assign(world.bridge, answers)
      await shown.open('screen-bench', { askBridge })
      if (fillsWindow)
        await shown.page.addStyleTag({ content: '#root { height: 100vh; display: flex; flex-direction: column }' })
      await shown.page.evaluate(([...given]) => window.screenPage.show(...given), [path, component, props, VAULT] as [
        string,
        string,
        object,
        string,
      ])
      return world
    },
  }
}
