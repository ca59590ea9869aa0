interface AppLogoProps {
  className?: string
  size?: number
  /** Draws all details, for large sizes. */
  variant?: 'icon' | 'full'
}

/** The mark of the program: a sheet with its first line begun. */
export const AppLogo = ({ className, size = 24, variant = 'icon' }: AppLogoProps) => (
  <svg className={className} width={size} height={size} viewBox="0 0 64 64" fill="currentColor" aria-hidden>
    <rect width="64" height="64" rx="15" />
    {variant === 'icon' ? (
      <g fill="var(--paper)">
        <path d="M16 15a3 3 0 0 1 3-3h17l12 12v25a3 3 0 0 1-3 3H19a3 3 0 0 1-3-3z" />
        <rect x="23" y="26" width="5" height="18" rx="2.5" fill="currentColor" />
      </g>
    ) : (
      <g fill="var(--paper)">
        <path d="M14.7 12.9a2 2 0 0 1 2-2h19.6v7a4 4 0 0 0 4 4h9v29.2a2 2 0 0 1-2 2H16.7a2 2 0 0 1-2-2z" />
        <path d="M38.5 11.7l8.9 8.9h-6.9a2 2 0 0 1-2-2z" opacity=".7" />
        <g fill="currentColor">
          <rect x="21.7" y="26.7" width="2.7" height="17" rx="1.35" />
          <rect x="28" y="29" width="14" height="2.2" rx="1.1" opacity=".7" />
          <rect x="28" y="34.5" width="9.5" height="2.2" rx="1.1" opacity=".7" />
        </g>
      </g>
    )}
  </svg>
)
