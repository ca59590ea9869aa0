import { expect, test, vi } from 'vitest'
import { diskOf, isOnNetwork } from './mounts.ts'

const MOUNTS = `22 1 254:0 / / rw,relatime - ext4 /dev/vda rw
31 22 0:40 / /home/me/My\\040notes rw,relatime shared:7 master:2 - cifs //nas/notes rw
32 31 8:17 / /home/me/My\\040notes/Stick rw - fuseblk /dev/sdb1 rw
33 22 0:41 / /mnt/far rw - fuse.sshfs me@far: rw
34 22 0:42 / /mnt/café rw - nfs4 nas:/ rw
`
vi.mock(import('node:fs'), async (original) => ({ ...(await original()), readFileSync: (() => MOUNTS) as never }))

test.each([
  ['/home/me/a.md', '/', false],
  ['/home/me/My notes/a.md', '/home/me/My notes', true],
  ['/home/me/My notes 2/a.md', '/', false],
  ['/home/me/My notes/Stick', '/', false],
  ['/mnt/far/a.md', '/mnt/far', true],
  ['/mnt/café/a.md', '/mnt/café', true],
])('%s is on the disk at %s', (path, disk, isNetwork) => {
  expect([diskOf(path), isOnNetwork(path)]).toEqual([disk, isNetwork])
})
