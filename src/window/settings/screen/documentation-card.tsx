import { ExternalLink, Lightbulb } from 'lucide-react'
import { shellController } from '#core/platform/shell-controller.ts'
import { Button, Icon } from '#core/ui/index.ts'
import { PRODUCT_LINKS } from '#shared/product-links.ts'
import './cards.css'

const desktopText = 'Everything Yorv offers - features, workflows, keyboard shortcuts, and more.'

export function DocumentationCard({ text = desktopText }: { text?: string }) {
  const address = PRODUCT_LINKS.documentation
  if (!address) return null
  return (
    <div className="settings-offer">
      <header>
        <Icon of={Lightbulb} />
        <div>
          <h2>Yorv Documentation</h2>
          <p>{text}</p>
        </div>
      </header>
      <Button className="accent" onClick={() => void shellController.openExternal(address)}>
        Open {new URL(address).host}
        <Icon of={ExternalLink} />
      </Button>
    </div>
  )
}
