const WAVEFORM_BAR_COUNT = 48
export const WAVEFORM_BAR_MIN_PX = 3
export const WAVEFORM_BAR_MAX_PX = 56

/** The newest levels, one for each bar. */
export function padWaveformLevels(levels: readonly number[]): number[] {
  const newest = levels.slice(-WAVEFORM_BAR_COUNT)
  return [...Array.from({ length: WAVEFORM_BAR_COUNT - newest.length }, () => 0), ...newest]
}

/** Minutes and whole seconds that have passed, such as "1:05". */
export function formatRecordingDuration(milliseconds: number): string {
  const seconds = Math.floor(milliseconds / 1000)
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`
}
