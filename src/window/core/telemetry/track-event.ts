export type EventProperties = Record<string, unknown>
/** Returns whether the event was sent. */
export type TrackEvent = (name: string, properties?: EventProperties) => boolean

let tracker: TrackEvent = () => false

/** The one way in which features report events; without analytics nothing happens. */
export const trackEvent: TrackEvent = (name, properties) => tracker(name, properties)

export function setEventTracker(next: TrackEvent): void {
  tracker = next
}
