import { useMemo, useSyncExternalStore } from 'react'

/** Width of the window in pixels from which each layout holds. */
export const BREAKPOINTS = { xs: 375, sm: 640, md: 768, lg: 1024, xl: 1280, '2xl': 1536 } as const

export type Breakpoint = keyof typeof BREAKPOINTS

const widthWithoutWindow = 1280

const windowWidth = () => (typeof window === 'undefined' ? widthWithoutWindow : window.innerWidth)

function onWidthChange(changed: () => void): () => void {
  if (typeof ResizeObserver === 'undefined') {
    addEventListener('resize', changed)
    return () => removeEventListener('resize', changed)
  }
  const sizes = new ResizeObserver(changed)
  sizes.observe(document.documentElement)
  return () => sizes.disconnect()
}

export function describeWidth(width: number) {
  const isAtLeast = (name: Breakpoint) => width >= BREAKPOINTS[name]
  const names = Object.keys(BREAKPOINTS) as Breakpoint[]
  return {
    width,
    isXs: isAtLeast('xs'),
    isSm: isAtLeast('sm'),
    isMd: isAtLeast('md'),
    isLg: isAtLeast('lg'),
    isXl: isAtLeast('xl'),
    is2xl: isAtLeast('2xl'),
    isMobile: !isAtLeast('md'),
    isTablet: isAtLeast('md') && !isAtLeast('lg'),
    isDesktop: isAtLeast('lg'),
    isSmallLaptop: isAtLeast('lg') && !isAtLeast('xl'),
    breakpoint: names.findLast(isAtLeast) ?? 'xs',
    isAtLeast,
    isBelow: (name: Breakpoint) => !isAtLeast(name),
  }
}

export function useBreakpoint() {
  const width = useSyncExternalStore(onWidthChange, windowWidth, () => widthWithoutWindow)
  return useMemo(() => describeWidth(width), [width])
}

/** Draws anew only when the window crosses the line between the narrow and the wide layout. */
export const useIsMobile = (): boolean =>
  useSyncExternalStore(
    onWidthChange,
    () => windowWidth() < BREAKPOINTS.md,
    () => false,
  )
