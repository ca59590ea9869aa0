import { readFileSync } from 'node:fs'
import { isAtOrBelow } from '#shared/paths/index.ts'

interface Mount {
  /** The folder at which the disk's files are. */
  place: string
  /** The name of the file system, such as "ext4". */
  type: string
}

const FRESH_MS = 1000
/** File systems whose files are on another machine. Those in user space mostly are, such as sshfs. */
const NETWORK_TYPE = /^(9p|afs|ceph|cifs|coda|fuse|fuse\..+|nfs4?|prl_fs|smb3?|smbfs|vboxsf|virtiofs)$/

let mounts: Mount[] = []
let readAt = -Infinity

const plainPath = (text: string) =>
  text.replace(/\\(\d{3})/g, (_all, octal: string) => String.fromCharCode(Number.parseInt(octal, 8)))

/** The system's own list: it is there also while a disk doesn't answer. */
function listMounts(): Mount[] {
  if (performance.now() - readAt < FRESH_MS) return mounts
  readAt = performance.now()
  mounts = readFileSync('/proc/self/mountinfo', 'latin1')
    .split('\n')
    .flatMap((line) => {
      const [, place, type] = /^(?:\S+ ){4}(\S+) .*? - (\S+) /.exec(line) ?? []
      return place && type ? [{ place: Buffer.from(plainPath(place), 'latin1').toString(), type }] : []
    })
  return mounts
}

const isOn = (path: string, { place }: Mount) => place === '/' || isAtOrBelow(path, place)

/** The disk that the path is on, if no folder in it is a link. Of several at the same place the last one counts. */
function mountOf(path: string): Mount {
  let found: Mount = { place: '/', type: '' }
  for (const mount of listMounts()) if (mount.place.length >= found.place.length && isOn(path, mount)) found = mount
  return found
}

/** Such a disk may be silent, has rules of its own for open files, and doesn't report what other machines change. */
export const isOnNetwork = (path: string): boolean => NETWORK_TYPE.test(mountOf(path).type)

/** Where the network disk is mounted that the path is on. All other disks count as one. */
export const diskOf = (path: string): string => (isOnNetwork(path) ? mountOf(path).place : '/')
