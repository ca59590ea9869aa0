import { getNativePlatformName, isNativeMobile } from '../platform/platform.ts'
import type { EventProperties } from './track-event.ts'

/** How the user came to this installation, as the main process keeps it. */
export interface AcquisitionContext {
  installation_id: string
  first_open_event_id?: string
  first_opened_at?: string
  first_open_emitted?: boolean
  attribution: Partial<Record<string, unknown>> | null
}

export type AnalyticsProduct = 'yorv_desktop' | 'yorv_ios' | 'yorv_android'

export interface AcquisitionRecord extends EventProperties {
  product: AnalyticsProduct
  platform: string
  installation_id: string
  environment: string
  is_internal: boolean
  first_open_event_id?: string
  first_opened_at?: string
  first_open_emitted?: boolean
}

const ATTRIBUTION_FIELDS = ['channel', 'campaign_id', 'asset_id', 'landing_page', 'referrer_host', 'attribution_status']

const environmentText = () => {
  const { platform = '', userAgent = '' } = typeof navigator === 'undefined' ? {} : navigator
  return `${platform} ${userAgent}`.toLowerCase()
}

export function platformOfProduct(product: AnalyticsProduct): string {
  if (product === 'yorv_android') return 'android'
  if (product === 'yorv_ios') return 'ios'
  const text = environmentText()
  if (text.includes('win')) return 'windows'
  if (text.includes('mac')) return 'macos'
  return text.includes('linux') ? 'linux' : 'unknown'
}

export function detectProduct(record: AcquisitionRecord | null): AnalyticsProduct {
  if (record) return record.product
  const phone = isNativeMobile() ? getNativePlatformName() : ''
  const text = environmentText()
  if (phone === 'ios' || (!phone && /iphone|ipad|ipod/.test(text))) return 'yorv_ios'
  return phone === 'android' || text.includes('android') ? 'yorv_android' : 'yorv_desktop'
}

const withoutGaps = (properties: EventProperties): EventProperties =>
  Object.fromEntries(Object.entries(properties).filter(([, value]) => value !== undefined && value !== null))

export function createAcquisitionRecord(context: AcquisitionContext): AcquisitionRecord {
  const given = context.attribution ?? {}
  return {
    product: 'yorv_desktop',
    platform: String(given.platform ?? platformOfProduct('yorv_desktop')),
    ...Object.fromEntries(ATTRIBUTION_FIELDS.map((field) => [field, given[field] ?? 'unknown'])),
    ...withoutGaps({ acquisition_id: given.acquisition_id, download_id: given.download_id }),
    installation_id: context.installation_id,
    architecture: given.architecture ?? 'unknown',
    environment: String(given.environment ?? 'production'),
    is_internal: given.is_internal === true,
    first_open_event_id: context.first_open_event_id,
    first_opened_at: context.first_opened_at,
    first_open_emitted: context.first_open_emitted,
  }
}

export function attributionProperties(record: AcquisitionRecord | null): EventProperties {
  const product = detectProduct(record)
  return {
    product,
    platform: record?.platform ?? platformOfProduct(product),
    ...Object.fromEntries(ATTRIBUTION_FIELDS.map((field) => [field, record?.[field] ?? 'unknown'])),
  }
}

/** Returns only the ids that are known. */
export const acquisitionIds = (record: AcquisitionRecord | null): EventProperties =>
  withoutGaps({
    acquisition_id: record?.acquisition_id,
    download_id: record?.download_id,
    architecture: record?.architecture,
  })
