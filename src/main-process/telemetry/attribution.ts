import { randomUUID } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { z } from 'zod'
import { createSerialQueue } from '#shared/serial-queue.ts'
import { fetchService } from '../fetch-service.ts'
import { LINK_VALUE } from '../shell/deep-links.ts'

const REDEEM_TIMEOUT = 3000

const uuid = z.string().regex(/^[0-9a-f]{8}-[0-9a-f]{4}-[1-8][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i)
const moment = z.string().refine((text) => !Number.isNaN(Date.parse(text)))

const attributionSchema = z.looseObject({
  contract_version: z.literal('1.0.0'),
  acquisition_id: uuid,
  download_id: uuid,
  channel: z.enum([
    'organic_search',
    'reddit',
    'utility',
    'ecosystem',
    'community',
    'directory',
    'earned_media',
    'creator',
    'email',
    'referral',
    'direct',
    'unknown',
  ]),
  campaign_id: z.string().regex(/^[a-z0-9][a-z0-9_]{1,63}$/),
  asset_id: z.string().regex(/^[a-z0-9][a-z0-9_]{1,95}$/),
  landing_page: z.string().regex(/^\/[A-Za-z0-9/_-]*$/),
  referrer_host: z.string().regex(/^[a-z0-9.-]{1,253}$/),
  attribution_status: z.enum(['attributed', 'direct', 'unknown', 'privacy_limited']),
  environment: z.enum(['production', 'staging', 'development', 'test']),
  is_internal: z.boolean(),
  platform: z.enum(['macos', 'windows', 'linux', 'unknown']),
  architecture: z.enum(['arm64', 'x64', 'universal', 'unknown']),
  downloaded_at: moment,
})

const contextSchema = z.looseObject({
  installation_id: uuid,
  first_open_event_id: uuid,
  first_opened_at: moment,
  first_open_emitted: z.boolean(),
  handoff_window_closed: z.boolean().default(true),
  attribution: attributionSchema.nullable(),
})

export type AcquisitionContext = z.infer<typeof contextSchema>

/** Asks how the user came to download the program. Without an address nothing is asked. */
export const redeemAttributionHandoff =
  (endpoint: string | undefined) =>
  async (handoff: string, installationId: string): Promise<unknown> => {
    if (!endpoint) throw new Error('No attribution endpoint is configured')
    const response = await fetchService(new URL('/attribution/redeem', endpoint), {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({ handoff, installation_id: installationId }),
      signal: AbortSignal.timeout(REDEEM_TIMEOUT),
    })
    if (!response.ok) throw new Error(`Attribution redemption failed with status ${response.status}`)
    return response.json()
  }

/** A small record of this installation: its id, its first open, and where the download came from. */
export function createAttributionStore({
  storagePath,
  redeem,
}: {
  storagePath: string
  redeem(code: string, installationId: string): Promise<unknown>
}) {
  const context = loadOrCreate()

  function loadOrCreate(): AcquisitionContext {
    try {
      if (existsSync(storagePath)) {
        const stored = contextSchema.safeParse(JSON.parse(readFileSync(storagePath, 'utf8')))
        if (stored.success) return stored.data
      }
    } catch (error) {
      console.error('[acquisition] failed to read local attribution context', error)
    }
    const created: AcquisitionContext = {
      installation_id: randomUUID(),
      first_open_event_id: randomUUID(),
      first_opened_at: new Date().toISOString(),
      first_open_emitted: false,
      handoff_window_closed: false,
      attribution: null,
    }
    persist(created)
    return created
  }

  function persist(value: AcquisitionContext) {
    try {
      mkdirSync(dirname(storagePath), { recursive: true })
      writeFileSync(`${storagePath}.tmp`, JSON.stringify(value), { mode: 0o600 })
      renameSync(`${storagePath}.tmp`, storagePath)
    } catch (error) {
      console.error('[acquisition] failed to persist local attribution context', error)
    }
  }

  const inTurn = createSerialQueue()

  return {
    async redeemHandoff(code: string): Promise<void> {
      if (!LINK_VALUE.test(code)) return
      await inTurn(async () => {
        if (context.handoff_window_closed || context.attribution) return
        try {
          const record = attributionSchema.safeParse(await redeem(code, context.installation_id))
          if (!record.success) throw new Error('Attribution worker returned an invalid payload')
          context.attribution = record.data
          persist(context)
        } catch (error) {
          console.error('[acquisition] failed to redeem attribution handoff', error)
        }
      })
    },
    /** From now on no code counts: only the launch after an installation may bring one. */
    closeHandoffWindow: () =>
      inTurn(() => {
        if (context.handoff_window_closed) return
        context.handoff_window_closed = true
        persist(context)
      }),
    getContext: () => inTurn(() => structuredClone(context)),
    markFirstOpenEmitted(eventId: unknown): boolean {
      if (eventId !== context.first_open_event_id || context.first_open_emitted) return false
      context.first_open_emitted = true
      persist(context)
      return true
    },
  }
}
