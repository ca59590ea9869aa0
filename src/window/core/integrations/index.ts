export { integrationsController } from './integrations-controller.ts'
