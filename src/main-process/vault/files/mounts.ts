import { readFileSync } from 'node:fs'
import { isAtOrBelow } from '#shared/paths/index.ts'

export interface Mount {
  /** The folder at which the disk's files are. */
  place: string
  /** The name of the file system, such as "ext4". */
  type: string
  /** The numbers of the device, such as "8:1". */
  device: string
}

const FRESH_MS = 1000
/** File systems whose files are on another machine. Those in user space mostly are, such as sshfs. */
const NETWORK_TYPE = /^(9p|afs|ceph|cifs|coda|fuse|fuse\..+|nfs4?|prl_fs|smb3?|smbfs|vboxsf|virtiofs)$/

let mounts: Mount[] = []
let readAt = -Infinity

/** The system's own list: it is there also while a disk doesn't answer. */
export const readMountTable = (): string => readFileSync('/proc/self/mountinfo', 'utf8')

export const parseMounts = (table: string): Mount[] =>
  table.split('\n').flatMap((line) => {
    const [, device, place, type] = /^\S+ \S+ (\S+) \S+ (\S+) .*? - (\S+) /.exec(line) ?? []
    if (!device || !place || !type) return []
    const plain = place.replace(/\\([0-7]{3})/g, (_, code: string) => String.fromCharCode(Number.parseInt(code, 8)))
    return { place: plain, type, device }
  })

function listMounts(): Mount[] {
  if (performance.now() - readAt < FRESH_MS) return mounts
  readAt = performance.now()
  mounts = parseMounts(readMountTable())
  return mounts
}

const isOn = (path: string, { place }: Mount) => place === '/' || isAtOrBelow(path, place)

/** The disk that the path is on, if no folder in it is a link. Of several at the same place the last one counts. */
function mountOf(path: string): Mount {
  let found: Mount = { place: '/', type: '', device: '' }
  for (const mount of listMounts()) if (mount.place.length >= found.place.length && isOn(path, mount)) found = mount
  return found
}

/** Such a disk may be silent, has rules of its own for open files, and doesn't report what other machines change. */
export const isOnNetwork = (path: string): boolean => NETWORK_TYPE.test(mountOf(path).type)

/** All disks of this machine count as one. */
export const LOCAL_DISKS = '/'

/** Where the network disk is mounted that the path is on. */
export const diskOf = (path: string): string => (isOnNetwork(path) ? mountOf(path).place : LOCAL_DISKS)
