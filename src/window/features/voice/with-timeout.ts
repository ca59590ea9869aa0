/** Rejects when the operation takes longer. The operation isn't cancelled: it may still finish. */
export async function withTimeout<Result>(
  operation: Promise<Result>,
  label: string,
  timeoutMs: number,
): Promise<Result> {
  let timer: ReturnType<typeof setTimeout> | undefined
  const tooLong = new Promise<never>((_resolve, reject) => {
    const message = `${label} timed out after ${Math.ceil(timeoutMs / 1000)} seconds.`
    timer = setTimeout(() => reject(new Error(message)), timeoutMs)
  })
  try {
    return await Promise.race([operation, tooLong])
  } finally {
    clearTimeout(timer)
  }
}
