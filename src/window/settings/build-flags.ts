/** Fixed when the application is built. */
const flag = (text: unknown) => String(text ?? '').toLowerCase()

export const SYNC_ENABLED = flag(import.meta.env.VITE_SYNC) !== 'false'
/** Which of the two sync engines the page uses: the live one, or the one that keeps a blob for each file. */
export const FOUNDATION_SYNC_ENABLED = SYNC_ENABLED && flag(import.meta.env.VITE_SYNC_ENGINE) !== 'blob'
export const calendarIntegrationEnabled = flag(import.meta.env.VITE_CALENDAR_INTEGRATION) !== 'false'
export const automationsEnabled = flag(import.meta.env.VITE_AUTOMATIONS) === 'true'
