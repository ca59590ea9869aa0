import { CircleAlert } from 'lucide-react'
import { Component, type ErrorInfo, type ReactNode } from 'react'
import { captureCrashException } from '#core/telemetry/index.ts'
import { Button, Icon } from '#core/ui/index.ts'
import { reloadWindow } from '../actions.ts'
import './error-boundary.css'

interface Props {
  /** Replaces the error card. */
  fallback?: ReactNode
  onError?(): void
  children: ReactNode
}

interface State {
  hasError: boolean
  error: Error | null
  errorInfo: ErrorInfo | null
}

const whole: State = { hasError: false, error: null, errorInfo: null }

/** Shows an error in place of children that fail to render, while the rest of the window goes on working. */
export class ErrorBoundary extends Component<Props, State> {
  override state = whole

  static getDerivedStateFromError = (error: Error): Partial<State> => ({ hasError: true, error })

  override componentDidCatch(error: Error, errorInfo: ErrorInfo) {
    console.error('[ErrorBoundary] Caught error:', error)
    console.error('[ErrorBoundary] Error info:', errorInfo)
    this.setState({ errorInfo })
    captureCrashException(error, { componentStack: errorInfo.componentStack })
    this.props.onError?.()
  }

  override render() {
    const { hasError, error, errorInfo } = this.state
    if (!hasError) return this.props.children
    if (this.props.fallback !== undefined) return this.props.fallback
    return (
      <div className="failed-window" role="alert">
        <div>
          <Icon of={CircleAlert} />
          <h1>Something went wrong</h1>
          <p>
            The app encountered an unexpected error. Your notes are safe - they're stored as files in your vault folder.
          </p>
          {error && (
            <details>
              <summary>Technical details</summary>
              <pre>
                {error.message}
                {errorInfo?.componentStack}
              </pre>
            </details>
          )}
          <footer>
            <Button onClick={() => this.setState(whole)}>Try Again</Button>
            <Button kind="main" onClick={() => void reloadWindow()}>
              Reload App
            </Button>
          </footer>
        </div>
      </div>
    )
  }
}

export const PanelErrorFallback = ({ name }: { name: string }) => (
  <div className="failed-panel" role="alert">
    {name} encountered an error
    <Button onClick={() => void reloadWindow()}>Reload</Button>
  </div>
)
