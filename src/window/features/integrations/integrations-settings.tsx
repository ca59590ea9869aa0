import { ComingSoonConnectorCard } from './connector-card.tsx'
import { IssuesGlyph, MailGlyph, SlackGlyph } from './glyphs.tsx'
import { GoogleCalendarCard } from './google-calendar-card.tsx'
import styles from './integrations-settings.module.css'
import { KeychainWarningBanner } from './keychain-warning-banner.tsx'

export default function IntegrationsSettings() {
  return (
    <div className={styles.page}>
      <KeychainWarningBanner />
      <header>
        <h2>Bring your day into Yorv</h2>
        <p>
          Connect the tools you already use so Yorv can pull meetings, emails, messages, and tickets into your daily
          briefing. Read-only for now - two-way actions and notifications come later.
        </p>
      </header>
      <GoogleCalendarCard />
      <ComingSoonConnectorCard
        logo={<MailGlyph />}
        name="Gmail"
        text="Pull unread and important Gmail messages into the daily briefing."
      />
      <ComingSoonConnectorCard
        logo={<SlackGlyph />}
        name="Slack"
        text="Surface mentions, unread DMs, and active channels in the briefing."
      />
      <ComingSoonConnectorCard
        logo={<IssuesGlyph />}
        name="Jira"
        text="Show your open issues, items due today, and recent status changes."
      />
    </div>
  )
}
