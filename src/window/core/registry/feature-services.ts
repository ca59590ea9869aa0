/**
 * Functions that a feature offers to the rest of the window. It declares its service in its own folder:
 * `declare module '#core/registry/feature-services.ts' { interface FeatureServices { guide: { open(): void } } }`
 */
export interface FeatureServices {}

const services: Partial<FeatureServices> = {}

export function registerFeatureService<Name extends keyof FeatureServices>(
  name: Name,
  service: FeatureServices[Name],
): void {
  services[name] = service
}

/** Undefined if the feature isn't registered. */
export const featureService = <Name extends keyof FeatureServices>(name: Name): FeatureServices[Name] | undefined =>
  services[name]
