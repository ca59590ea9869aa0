import { expect, test } from 'vitest'
import { describeWidth } from './breakpoints.ts'

test.each([
  [300, { breakpoint: 'xs', isXs: false, isMobile: true, isTablet: false, isDesktop: false, isSmallLaptop: false }],
  [639, { breakpoint: 'xs', isXs: true, isMobile: true, isTablet: false, isDesktop: false, isSmallLaptop: false }],
  [767, { breakpoint: 'sm', isXs: true, isMobile: true, isTablet: false, isDesktop: false, isSmallLaptop: false }],
  [768, { breakpoint: 'md', isXs: true, isMobile: false, isTablet: true, isDesktop: false, isSmallLaptop: false }],
  [1024, { breakpoint: 'lg', isXs: true, isMobile: false, isTablet: false, isDesktop: true, isSmallLaptop: true }],
  [1280, { breakpoint: 'xl', isXs: true, isMobile: false, isTablet: false, isDesktop: true, isSmallLaptop: false }],
])('at %i px', (width, expected) => expect(describeWidth(width)).toMatchObject(expected))
