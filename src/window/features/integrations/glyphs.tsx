import type { ReactNode } from 'react'

const Glyph = ({ children }: { children: ReactNode }) => (
  <svg
    width="22"
    height="22"
    viewBox="0 0 24 24"
    fill="none"
    stroke="currentColor"
    strokeWidth="1.8"
    strokeLinecap="round"
    strokeLinejoin="round"
    aria-hidden
  >
    {children}
  </svg>
)

const ACCENT = 'var(--accent-text)'

export const CalendarGlyph = () => (
  <Glyph>
    <rect x="3" y="4.5" width="18" height="16.5" rx="3" />
    <path d="M3 9h18M8 2.5v4M16 2.5v4" />
    <text x="12" y="18.2" textAnchor="middle" fontSize="8.5" fontWeight="700" stroke="none" fill={ACCENT}>
      31
    </text>
  </Glyph>
)

export const SlackGlyph = () => (
  <Glyph>
    <path d="M9.5 3.5v9M14.5 11.5v9M3.5 14.5h9M11.5 9.5h9" strokeWidth="2.4" />
    <g fill={ACCENT} stroke="none">
      <circle cx="5" cy="9.5" r="1.6" />
      <circle cx="19" cy="14.5" r="1.6" />
    </g>
  </Glyph>
)

export const MailGlyph = () => (
  <Glyph>
    <rect x="3" y="5" width="18" height="14" rx="2.5" />
    <path d="M7 19V9.5l5 4 5-4V19" stroke={ACCENT} />
  </Glyph>
)

export const IssuesGlyph = () => (
  <Glyph>
    <path d="M12 3l8.5 8.5L12 20l-8.5-8.5z" />
    <path d="M12 8.5l3 3-3 3-3-3z" fill={ACCENT} stroke="none" />
  </Glyph>
)
