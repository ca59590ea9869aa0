import type { ReactNode } from 'react'
import { Badge, Card } from '#core/ui/index.ts'
import styles from './integrations-settings.module.css'

interface ConnectorCardProps {
  logo: ReactNode
  name: string
  text: string
  /** What can be done, at the card's end. */
  action: ReactNode
  isQuiet?: boolean
  children?: ReactNode
}

export const ConnectorCard = ({ logo, name, text, action, isQuiet, children }: ConnectorCardProps) => (
  <Card className={`${styles.card} ${isQuiet ? styles.quiet : ''}`}>
    <span className={styles.logo}>{logo}</span>
    <div className={styles.words}>
      <h3>{name}</h3>
      <p>{text}</p>
    </div>
    {action}
    {children}
  </Card>
)

export const ComingSoonConnectorCard = (props: Pick<ConnectorCardProps, 'logo' | 'name' | 'text'>) => (
  <ConnectorCard {...props} isQuiet action={<Badge>Coming soon</Badge>} />
)
