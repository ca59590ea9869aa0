import type { AIToolDefinition } from './types.ts'

/** Some vendors refuse the dot of a tool's name, and all other signs but these. */
export const toVendorToolName = (name: string): string => name.replaceAll(/[^\w-]/g, '__')

export const fromVendorToolName = (vendorName: string, tools: readonly AIToolDefinition[]): string =>
  tools.find(({ name }) => toVendorToolName(name) === vendorName)?.name ?? vendorName

export const hasInputs = ({ inputSchema }: AIToolDefinition): boolean => Object.keys(inputSchema.properties).length > 0
