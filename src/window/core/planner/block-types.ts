import { freeName } from '#shared/paths/index.ts'

/** A block is of a type when its tag is the type's id. */
export interface PlannerBlockType {
  id: string
  name: string
  /** Such as "#3b82f6". */
  color: string
}

export const DEFAULT_BLOCK_TYPES: readonly PlannerBlockType[] = [
  { id: 'meeting', name: 'Meeting', color: '#3b82f6' },
  { id: 'deep-work', name: 'Deep work', color: '#8b5cf6' },
  { id: 'break', name: 'Break', color: '#22c55e' },
  { id: 'admin', name: 'Admin', color: '#f59e0b' },
  { id: 'personal', name: 'Personal', color: '#ec4899' },
]

export const BLOCK_TYPE_PALETTE: readonly string[] = [
  '#3b82f6',
  '#8b5cf6',
  '#ec4899',
  '#ef4444',
  '#f97316',
  '#f59e0b',
  '#eab308',
  '#22c55e',
  '#14b8a6',
  '#06b6d4',
  '#64748b',
  '#a16207',
]

const FIRST_COLOR = BLOCK_TYPE_PALETTE[0]!
const isColor = (text: unknown): text is string => typeof text === 'string' && /^#[0-9a-f]{6}$/i.test(text)

/** Reads the setting; what is no type is left out. */
export function parseBlockTypes(text: string | null | undefined): readonly PlannerBlockType[] {
  let stored: unknown
  try {
    stored = JSON.parse(text || 'null')
  } catch {
    return DEFAULT_BLOCK_TYPES
  }
  if (!Array.isArray(stored)) return DEFAULT_BLOCK_TYPES
  const types = new Map<string, PlannerBlockType>()
  for (const entry of stored as (Partial<Record<keyof PlannerBlockType, unknown>> | null)[]) {
    const { id, name, color } = entry ?? {}
    if (typeof id !== 'string' || !/^[a-z0-9][a-z0-9-]*$/.test(id) || types.has(id)) continue
    if (typeof name !== 'string' || !name.trim()) continue
    types.set(id, { id, name: name.trim(), color: isColor(color) ? color : FIRST_COLOR })
  }
  return [...types.values()]
}

export const serializeBlockTypes = (types: readonly PlannerBlockType[]): string =>
  JSON.stringify(types.map(({ id, name, color }) => ({ id, name, color })))

const blockTypeSlug = (name: string): string =>
  name
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')

export function newBlockType(name: string, types: readonly PlannerBlockType[]): PlannerBlockType {
  const slug = blockTypeSlug(name) || 'type'
  const id = freeName(
    slug,
    (count) => `${slug}-${count + 1}`,
    (free) => types.some((type) => type.id === free),
  )
  const used = new Set(types.map(({ color }) => color.toLowerCase()))
  const color =
    BLOCK_TYPE_PALETTE.find((one) => !used.has(one)) ?? BLOCK_TYPE_PALETTE[types.length % BLOCK_TYPE_PALETTE.length]!
  return { id, name: name.trim() || 'New type', color }
}

/** Such as "59, 130, 246", for a style's variable. */
export function blockTypeRgb(color: string): string {
  const value = Number.parseInt((isColor(color) ? color : FIRST_COLOR).slice(1), 16)
  return [value >> 16, (value >> 8) & 255, value & 255].join(', ')
}

/** The type that a tag names. Any other tag stays part of the title. */
export function resolveBlockType(
  title: string,
  tag: string | null,
  types: readonly PlannerBlockType[],
): { type: PlannerBlockType | null; title: string } {
  const type = types.find(({ id }) => id === tag?.toLowerCase()) ?? null
  return { type, title: tag && !type ? `${title} #${tag}` : title }
}
