import { z } from 'zod'
import { nonEmptyStringSchema } from '../channels/index.ts'

const text = z.string()

export const cronScheduleCreateSchema = z.object({
  name: nonEmptyStringSchema,
  cronExpression: nonEmptyStringSchema,
  actionType: nonEmptyStringSchema,
  actionConfig: z.record(text, z.unknown()),
  enabled: z.boolean().optional(),
})
export const cronScheduleUpdateSchema = cronScheduleCreateSchema.partial()
