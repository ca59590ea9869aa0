import { statfsSync } from 'node:fs'

/** The numbers that the system has for file systems whose files are on other machines. */
const NETWORK_TYPES = new Set([
  0x6969, // NFS
  0x517b, // SMB
  0xfe534d42, // SMB 2 and later
  0xff534d42, // CIFS
  0x65735546, // FUSE, such as sshfs
  0x01021997, // 9P, as in virtual machines
  0x786f4256, // shared folders of VirtualBox
  0x00c36400, // Ceph
  0x5346414f, // AFS
  0x73757245, // Coda
])

/** Such a disk has other rules for open files, and doesn't report what other machines change. */
export function isOnNetwork(path: string): boolean {
  try {
    return NETWORK_TYPES.has(statfsSync(path).type >>> 0)
  } catch {
    return false
  }
}
