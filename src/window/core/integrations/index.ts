export { CALENDAR_NEEDS_SIGN_IN, integrationsController } from './integrations-controller.ts'
