type Operations<Port> = Record<string, (port: Port, ...args: never[]) => unknown>
type Rest<Call> = Call extends (port: never, ...args: infer Args) => infer Result ? (...args: Args) => Result : never

/** The operations without their first argument: the port is asked for at each call. */
export function bindPort<Port, All extends Operations<Port>>(operations: All, getPort: () => Port) {
  const bound = Object.entries(operations).map(([name, call]) => [
    name,
    (...args: unknown[]) => call(getPort(), ...(args as never[])),
  ])
  return Object.fromEntries(bound) as { [Name in keyof All]: Rest<All[Name]> }
}
