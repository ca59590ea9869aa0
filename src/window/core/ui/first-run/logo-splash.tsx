import './logo-splash.css'

interface LogoMarkProps {
  size?: number
  color?: string
}

/** The sheet of the logo without its tile. */
export const AppLogoMark = ({ size = 28, color = 'var(--sp-primary, #f97316)' }: LogoMarkProps) => (
  <svg width={size} height={size} viewBox="10 8 44 48" fill={color} aria-hidden>
    <path
      fillRule="evenodd"
      d="M16 15a3 3 0 0 1 3-3h17l12 12v25a3 3 0 0 1-3 3H19a3 3 0 0 1-3-3zm9.5 11a2.5 2.5 0 0 0-2.5 2.5v13a2.5 2.5 0 0 0 5 0v-13a2.5 2.5 0 0 0-2.5-2.5z"
    />
  </svg>
)

interface LogoSplashProps {
  title?: string
  subtitle?: string
  size?: 'sm' | 'md'
}

/** Something takes a moment. The page itself holds the same drawing until the program runs: see index.html. */
export const LogoSplash = ({ title, subtitle, size = 'md' }: LogoSplashProps) => (
  <div className={`logo-splash ${size}`} role="status">
    <div className="tile">
      <AppLogoMark size={size === 'sm' ? 44 : 52} color="currentColor" />
    </div>
    {title && <h1>{title}</h1>}
    {subtitle && <p>{subtitle}</p>}
    <div className="bar" />
  </div>
)
