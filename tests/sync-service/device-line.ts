import { connect, createServer, type AddressInfo, type Socket } from 'node:net'

/** The way of a single device to the service, which can be broken while the others keep theirs. */
export async function startDeviceLine(service: string) {
  const { hostname, port } = new URL(service)
  const open = new Set<Socket>()
  let isBroken = false
  const server = createServer((near) => {
    if (isBroken) return near.destroy()
    const far = connect(Number(port), hostname)
    for (const [from, to] of [
      [near, far],
      [far, near],
    ] as const) {
      open.add(from)
      from.pipe(to)
      // Either side may hang up at any time.
      from.on('error', () => {})
      from.on('close', () => {
        open.delete(from)
        to.destroy()
      })
    }
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const cut = () => open.forEach((socket) => socket.destroy())
  return {
    origin: `https://127.0.0.1:${(server.address() as AddressInfo).port}`,
    setOnline(isOnline: boolean) {
      isBroken = !isOnline
      if (isBroken) cut()
    },
    close() {
      server.close()
      cut()
    },
  }
}
