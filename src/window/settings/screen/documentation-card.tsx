import { ExternalLink, Lightbulb } from 'lucide-react'
import { shellController } from '#core/platform/shell-controller.ts'
import { Button, Icon } from '#core/ui/index.ts'
import { documentationHost, PRODUCT_LINKS } from '../product-links.ts'
import './cards.css'

const desktopText = 'Everything Yorv offers - features, workflows, keyboard shortcuts, and more.'

export const DocumentationCard = ({ text = desktopText }: { text?: string }) => (
  <div className="settings-offer">
    <header>
      <Icon of={Lightbulb} />
      <div>
        <h2>Yorv Documentation</h2>
        <p>{text}</p>
      </div>
    </header>
    <Button className="accent" onClick={() => void shellController.openExternal(PRODUCT_LINKS.documentation)}>
      Open {documentationHost}
      <Icon of={ExternalLink} />
    </Button>
  </div>
)
