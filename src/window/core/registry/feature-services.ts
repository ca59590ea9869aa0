/**
 * What a feature does for the rest of the window without a screen of its own. It adds its service in its folder:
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

/** Undefined while the feature isn't part of the program. */
export const featureService = <Name extends keyof FeatureServices>(name: Name): FeatureServices[Name] | undefined =>
  services[name]
