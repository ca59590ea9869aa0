import { integrationsController } from '#core/integrations/index.ts'
import { errorText } from '#shared/result.ts'

/** Signs in to the calendar in the browser; false when that came to nothing. */
export async function connectCalendar(): Promise<boolean> {
  integrationsController.calendarConnectStarted('onboarding')
  try {
    const { success, accountEmail, error } = await integrationsController.calendarConnect()
    if (success) integrationsController.calendarConnectCompleted(accountEmail, 'onboarding')
    else integrationsController.calendarConnectFailed(error, 'onboarding')
    return success
  } catch (error) {
    integrationsController.calendarConnectFailed(errorText(error), 'onboarding')
    return false
  }
}
