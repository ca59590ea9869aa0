export const css: import('vite').CSSOptions
