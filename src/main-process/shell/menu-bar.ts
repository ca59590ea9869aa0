import type { Desktop } from '#desktop'
import { PRODUCT_LINKS } from '#shared/product-links.ts'
import type { Page } from '../channels/index.ts'
import { applicationMenu } from './application-menu.ts'
import type { createMenuHost } from './menu-host.ts'
import type { Translate } from './tray.ts'
import { openExternal } from './window-channels.ts'

export interface MenuBarDependencies {
  menus: ReturnType<typeof createMenuHost>
  desktop: Desktop
  translate: Translate
  platform?: string
}

/** Pages follow the keys of the program's menu; its commands go to the page where they were chosen. */
export const createMenuBar =
  ({ menus, desktop, translate, platform = process.platform }: MenuBarDependencies) =>
  (pages: readonly Page[]) => {
    const { website } = PRODUCT_LINKS
    const learnMore = website ? () => void openExternal(desktop, website) : undefined
    const items = menus.describeApplicationMenu(
      applicationMenu({ translate, platform, focusedPage: menus.choosingPage, learnMore }),
    )
    for (const page of pages) page.tellBridge('bridge:application-menu', items)
  }
