const WAVEFORM_BAR_COUNT = 48
export const WAVEFORM_BAR_MIN_PX = 3
export const WAVEFORM_BAR_MAX_PX = 56

/** The newest levels, one for each bar. */
export function padWaveformLevels(levels: readonly number[]): number[] {
  const newest = levels.slice(-WAVEFORM_BAR_COUNT)
  return [...Array.from({ length: WAVEFORM_BAR_COUNT - newest.length }, () => 0), ...newest]
}
