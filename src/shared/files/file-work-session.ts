import { FoundationAccountError } from '../sync/binding/errors.ts'
import { copyArguments, FILE_OPERATIONS, type FileApi } from './file-api.ts'

type Check = () => void | Promise<void>

const settled = (work: Promise<unknown>) =>
  work.then(
    () => {},
    () => {},
  )

/** Lets long jobs work on files only while its check passes before and after each call, and until it is closed. */
export class FileWorkSession {
  private readonly check: Check
  private readonly jobs = new Set<Promise<void>>()
  private revoked = false
  private closing: Promise<void> | undefined

  constructor(check: Check) {
    this.check = check
  }

  run<Result>(fileApi: FileApi, job: (view: FileApi) => Result | Promise<Result>): Promise<Result> {
    const running = this.runJob(fileApi, job)
    const end = settled(running)
    this.jobs.add(end)
    void end.then(() => this.jobs.delete(end))
    return running
  }

  /** Resolves when all its jobs have ended; they fail at their next file call. */
  close(): Promise<void> {
    this.revoked = true
    this.closing ??= Promise.all(this.jobs).then(() => {})
    return this.closing
  }

  private async runJob<Result>(fileApi: FileApi, job: (view: FileApi) => Result | Promise<Result>): Promise<Result> {
    let live = true
    const calls = new Set<Promise<void>>()
    const guard = () => {
      if (this.revoked || !live) throw new FoundationAccountError('file-work-revoked')
    }
    const verify = async () => {
      guard()
      await this.check()
      guard()
    }
    const view: Record<string, unknown> = {}
    for (const name of FILE_OPERATIONS) {
      const operation = fileApi[name] as ((...values: unknown[]) => unknown) | undefined
      if (!operation) continue
      const work = async (values: unknown[]) => {
        await verify()
        const result = await operation.apply(fileApi, values)
        await verify()
        return result
      }
      view[name] = (...given: unknown[]) => {
        const call = work(copyArguments(given))
        const end = settled(call)
        calls.add(end)
        void end.then(() => calls.delete(end))
        return call
      }
    }

    let result: Result
    try {
      await verify()
      result = await job(Object.freeze(view) as unknown as FileApi)
      await verify()
    } finally {
      live = false
      await Promise.all(calls)
    }
    if (this.revoked) throw new FoundationAccountError('file-work-revoked')
    return result
  }
}
