import { Check, Sparkles } from 'lucide-react'
import { Badge, Button, Icon, Switch } from '#core/ui/index.ts'
import './cards.css'

const promise = 'No API keys, no tuning. Yorv handles it all for you end to end - just set and forget.'

export const ManagedAiFeatureList = () => (
  <ul className="features">
    <li>
      <Icon of={Check} />
      Summarize and format notes
    </li>
    <li>
      <Icon of={Check} />
      Chat with your notes
    </li>
    <li>
      <Icon of={Check} />
      Daily briefing from your tools (Gmail, Slack, etc.)
      <Badge>Soon</Badge>
    </li>
  </ul>
)

interface ManagedAiCardProps {
  isManagedEnabled: boolean
  signedIn: boolean
  onToggleManaged(on: boolean): void
  onGoToAccount(): void
}

/** Offers AI without keys of the user's own. Signed-in users see a switch, all others an invitation to sign in. */
export const ManagedAiCard = ({ isManagedEnabled, signedIn, onToggleManaged, onGoToAccount }: ManagedAiCardProps) =>
  signedIn ? (
    <div className="settings-offer">
      <header>
        <div>
          <h2>Managed AI</h2>
          <p>{promise}</p>
        </div>
        <Switch label="Managed AI" checked={isManagedEnabled} onChange={onToggleManaged} />
      </header>
      {isManagedEnabled && <ManagedAiFeatureList />}
    </div>
  ) : (
    <div className="settings-offer">
      <header>
        <Icon of={Sparkles} />
        <div>
          <h2>Let Yorv handle the AI</h2>
          <p>{promise}</p>
        </div>
      </header>
      <ManagedAiFeatureList />
      <Button kind="main" onClick={onGoToAccount}>
        Sign in to get started
      </Button>
    </div>
  )
