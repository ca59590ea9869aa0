const MOST_VERSIONS = 200
const versions = new Set<string>()

/**
 * What the user has changed in notes without an editor, for example by ticking a task in a list, by the versions that this
 * left. An editor that shows the note takes such a change back before the words that were typed earlier.
 */
export const undoableEdits = {
  add(version: string): void {
    versions.add(version)
    if (versions.size > MOST_VERSIONS) versions.delete(versions.values().next().value!)
  },
  has: (version: string): boolean => versions.has(version),
}
