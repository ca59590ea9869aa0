/** Services of the maker. Without an address, which is the normal case, nothing is sent and nothing is asked. */
export const serviceAddresses = (environment: NodeJS.ProcessEnv = process.env) => ({
  crashReports: environment.YORV_CRASH_REPORTS_URL,
  telemetry: environment.YORV_TELEMETRY_URL,
  attribution: environment.YORV_ATTRIBUTION_URL,
})

export type ServiceAddresses = ReturnType<typeof serviceAddresses>
