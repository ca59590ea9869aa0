export const LinkHintsOverlay = () => null
