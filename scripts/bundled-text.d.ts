export const bundledText: import('vite').Plugin
