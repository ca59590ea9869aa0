import type { BridgeServices } from './create-channels.ts'

export interface BridgeServicesOptions {
  spelling: {
    isMisspelled(word: string): boolean | Promise<boolean>
    suggestions(word: string): string[] | Promise<string[]>
  }
  /** Paths of the files that a window's page keeps in a global variable; none where no window is ours. */
  pathsOf(windowId: string, variable: string): Promise<string[]>
}

export function createBridgeServices({ spelling, pathsOf }: BridgeServicesOptions): BridgeServices {
  return {
    'bridge:corrections': async (_page, word) => ((await spelling.isMisspelled(word)) ? spelling.suggestions(word) : []),
    'bridge:file-paths': (page, variable) => {
      // It becomes part of a script that runs in the page.
      if (!/^\w+$/.test(variable)) throw new Error('Not the name of a variable')
      return pathsOf(page.windowId, variable)
    },
  }
}
