import type { ConnectorTool } from '../types.ts'

/** A whole number from 1 on. The model reads its description. */
export interface ToolInput {
  default: number
  maximum: number
  description: string
}

const readInput = (given: unknown, { default: byDefault, maximum }: ToolInput) =>
  Math.min(Math.max(typeof given === 'number' && Number.isFinite(given) ? Math.trunc(given) : byDefault, 1), maximum)

export interface ToolRunner<Access> {
  connectorId: string
  /** Gives the work what it needs to ask the vendor, and tries again where that helps. */
  run<Output>(work: (access: Access) => Promise<Output>): Promise<Output>
  /** The vendor has just answered. */
  markSynced(): Promise<void>
}

/** Makes the tools of one connector. */
export function toolsOf<Access>({ connectorId, run, markSynced }: ToolRunner<Access>) {
  return <Name extends string>(
    ownName: string,
    description: string,
    inputs: Record<Name, ToolInput>,
    work: (access: Access, values: Record<Name, number>) => Promise<unknown>,
  ): ConnectorTool => {
    const entries = Object.entries(inputs) as [Name, ToolInput][]
    return {
      name: `${connectorId}.${ownName}`,
      connectorId,
      description,
      inputSchema: {
        type: 'object',
        properties: Object.fromEntries(
          entries.map(([name, input]) => [
            name,
            { type: 'integer', description: input.description, default: input.default },
          ]),
        ),
      },
      async run(args) {
        const given = (typeof args === 'object' && args ? args : {}) as Record<string, unknown>
        const values = Object.fromEntries(entries.map(([name, input]) => [name, readInput(given[name], input)]))
        const output = await run((access) => work(access, values as Record<Name, number>))
        await markSynced()
        return output
      },
    }
  }
}
