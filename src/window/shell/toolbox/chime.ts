const TONES = [523.25, 659.25, 783.99]
const LENGTH = 0.8

/** Plays three rising tones, without a sound file. */
export function playPomodoroChime(): void {
  try {
    const context = new AudioContext()
    for (const [index, frequency] of TONES.entries()) {
      const start = context.currentTime + index * 0.15
      const gain = context.createGain()
      gain.gain.setValueAtTime(0, start)
      gain.gain.linearRampToValueAtTime(0.15, start + 0.02)
      gain.gain.exponentialRampToValueAtTime(0.001, start + LENGTH)
      const tone = context.createOscillator()
      tone.type = 'sine'
      tone.frequency.value = frequency
      tone.connect(gain).connect(context.destination)
      tone.start(start)
      tone.stop(start + LENGTH)
    }
    setTimeout(() => void context.close(), 2000)
  } catch (error) {
    console.warn('[toolbox] AudioContext unavailable for pomodoro chime', error)
  }
}
