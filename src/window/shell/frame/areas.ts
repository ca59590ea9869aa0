/** What the frame gives to the areas that it puts together. */
export interface SidebarProps {
  /** In a drawer over a narrow window. */
  isDrawer?: boolean
  /** In the phone's drawer. */
  isMobileOverlay?: boolean
  /** A choice in the drawer may close it. */
  onMobileNavigate?(): void
  onQuickCapture(): void
  onOpenSettings(): void
  onOpenFeedback(): void
}

export interface RightBarProps {
  /** Over a narrow window. */
  isDrawer?: boolean
}

export interface CommandPaletteProps {
  onClose(): void
}
