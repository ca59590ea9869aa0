import type { AIToolDefinition } from './types.ts'

/** Some providers allow only letters, digits, "_" and "-" in the name of a tool. */
export const toVendorToolName = (name: string): string => name.replaceAll(/[^\w-]/g, '__')

export const fromVendorToolName = (vendorName: string, tools: readonly AIToolDefinition[]): string =>
  tools.find(({ name }) => toVendorToolName(name) === vendorName)?.name ?? vendorName

export const hasInputs = ({ inputSchema }: AIToolDefinition): boolean => Object.keys(inputSchema.properties).length > 0
