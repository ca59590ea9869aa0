export const FloatingMenu = () => null
