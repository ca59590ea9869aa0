export const drawingLibrary: () => import('vite').Plugin
