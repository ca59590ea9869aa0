/** Fixed when the application is built. */
const flag = (text: unknown) => String(text ?? '').toLowerCase()

export const SYNC_ENABLED = flag(import.meta.env.VITE_SYNC) !== 'false'
export const calendarIntegrationEnabled = flag(import.meta.env.VITE_CALENDAR_INTEGRATION) !== 'false'
export const automationsEnabled = flag(import.meta.env.VITE_AUTOMATIONS) === 'true'
