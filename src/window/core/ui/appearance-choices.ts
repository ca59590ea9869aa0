/** What the first run offers to choose from. */
export const THEME_CHOICES = [
  { id: 'light', label: 'Light', description: 'Clean and bright', sample: '#f8fafc', stripe: '#1a1814' },
  { id: 'dark', label: 'Classic', description: 'Easy on the eyes', sample: '#0f172a', stripe: '#e2e8f0' },
] as const

/** The first one stands in for an unknown id. */
export const ACCENT_CHOICES = [
  { id: 'orange', color: '#f97316', label: 'Orange' },
  { id: 'purple', color: '#8b5cf6', label: 'Purple' },
  { id: 'blue', color: '#3b82f6', label: 'Blue' },
  { id: 'green', color: '#22c55e', label: 'Green' },
  { id: 'pink', color: '#ec4899', label: 'Pink' },
] as const
