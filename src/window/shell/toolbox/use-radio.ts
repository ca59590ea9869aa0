import { useEffect, useRef, useState } from 'react'

interface Station {
  name: string
  stream: string
}

const stream = import.meta.env?.VITE_LOFI_STREAM_URL as string | undefined

/** The build sets the address of the station. Without one, the program has no radio. */
const LOFI_STATIONS: readonly Station[] = stream ? [{ name: 'Lofi Hip Hop', stream }] : []

export type RadioState = 'idle' | 'connecting' | 'playing'

/** Loads nothing until the user turns the radio on. */
export function useRadio(station = LOFI_STATIONS[0]) {
  const [state, setState] = useState<RadioState>('idle')
  const audio = useRef<HTMLAudioElement>(null)

  function stop() {
    audio.current?.pause()
    audio.current = null
  }
  useEffect(() => stop, [])

  function toggle() {
    if (state !== 'idle' || !station) {
      stop()
      return setState('idle')
    }
    const player = new Audio(station.stream)
    player.volume = 0.4
    const change = (next: RadioState) => player === audio.current && setState(next)
    player.addEventListener('playing', () => change('playing'), { once: true })
    player.addEventListener('error', () => change('idle'))
    audio.current = player
    setState('connecting')
    player.play().catch(() => change('idle'))
  }
  return { state, station, toggle }
}
