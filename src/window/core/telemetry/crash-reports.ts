import type { CrashBreadcrumb } from '#shared/crash-reports/index.ts'

export {
  BREADCRUMB_PRIVACY_SCHEMA,
  EVENT_PRIVACY_SCHEMA,
  filterCrashBreadcrumb,
  scrubCrashEvent,
} from '#shared/crash-reports/index.ts'

/** The sender of crash reports; the window's start registers one. */
export interface CrashReporter {
  addBreadcrumb?(breadcrumb: CrashBreadcrumb): void
  captureMessage?(message: string, level: string, diagnostics?: unknown): void
  captureException?(error: unknown, diagnostics?: unknown): void
}

let reporter: CrashReporter | undefined

export function registerCrashReporter(next: CrashReporter): void {
  reporter = next
}

/** Reporting a failure must never become another one. */
function report(call: () => void): void {
  try {
    call()
  } catch {
    // No listener is left.
  }
}

export const addCrashBreadcrumb = (breadcrumb: CrashBreadcrumb): void =>
  report(() => reporter?.addBreadcrumb?.(breadcrumb))

export const captureCrashMessage = (message: string, level: string, diagnostics?: unknown): void =>
  report(() => reporter?.captureMessage?.(message, level, diagnostics))

export const captureCrashException = (error: unknown, diagnostics?: unknown): void =>
  report(() => reporter?.captureException?.(error, diagnostics))
