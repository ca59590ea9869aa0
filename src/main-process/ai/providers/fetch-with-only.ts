import { fetchService } from '../../fetch-service.ts'

/** How a vendor's client has written the request. */
const FORMAT = ['content-type', 'anthropic-version']

/**
 * For the clients of the vendors. They add headers from variables of the environment, which users set for other tools.
 * So only the given headers are sent, and those that describe the format.
 */
export const fetchWithOnly =
  (headers: Record<string, string>): typeof fetch =>
  (url, request) => {
    const format = [...new Headers(request?.headers)].filter(([name]) => FORMAT.includes(name))
    return fetchService(url, { ...request, headers: { ...Object.fromEntries(format), ...headers } })
  }
