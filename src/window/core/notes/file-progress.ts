import { create } from 'zustand'
import { findAppBridge } from '../runtime/bridge.ts'

type FileWork = 'move' | 'protect'

interface FileProgress {
  work: FileWork
  done: number
  total: number
}

/** How far a request is that changes many files. Null while there is none, or none that takes long. */
export const fileProgress = create<{ current: FileProgress | null }>(() => ({ current: null }))

export async function withFileProgress<Result>(work: FileWork, run: () => Promise<Result>): Promise<Result> {
  const stop = findAppBridge()?.onFileProgress?.((progress) =>
    fileProgress.setState({ current: { work, ...progress } }),
  )
  try {
    return await run()
  } finally {
    stop?.()
    fileProgress.setState({ current: null })
  }
}
