/** Fields are saved when they are left. A dialog that closes by itself takes them away before. */
export const leaveField = (): void => (document.activeElement as HTMLElement | null)?.blur()
