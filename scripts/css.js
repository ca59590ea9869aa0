/**
 * How style sheets are read, in the program and in the pages of tests. Classes of a CSS module are its own; animations
 * keep their names, so that a module can use those of the theme.
 */
export const css = {
  transformer: /** @type {const} */ ('lightningcss'),
  lightningcss: {
    targets: { chrome: 120 << 16 },
    cssModules: { animation: false, grid: false, customIdents: false },
  },
}
