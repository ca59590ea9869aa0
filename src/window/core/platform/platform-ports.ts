/**
 * Features reach the world around the window through small objects of operations, their platform ports. A port that
 * stands here under a feature's name replaces the one that the feature builds over the bridge; this program has none.
 */
const ports = new Map<string, object>()

export const getPlatformPort = <Port extends object>(name: string): Port | undefined =>
  ports.get(name) as Port | undefined

export interface PortOptions<Port> {
  adapter?: Port
  platform?: Port
  getAdapter?(): Port
  getPlatform?(): Port
}

/** Called for each operation, since the bridge may be created after the controller that uses it. */
export const resolvePort = <Port>(options: PortOptions<Port>, getDefault: () => Port): Port =>
  options.adapter ?? options.platform ?? (options.getAdapter ?? options.getPlatform ?? getDefault)()
