import { readFileSync } from 'node:fs'
import { statfs } from 'node:fs/promises'

/**
 * Linux's numbers of network and shared file systems: NFS, three kinds of SMB, Windows folders in WSL, FUSE such as sshfs,
 * VirtualBox, and those of computing centres: AFS, BeeGFS, Ceph, GFS2, GPFS, Lustre and OCFS2.
 */
const REMOTE_FILE_SYSTEMS = new Set([
  0x6969, 0x517b, 0xff534d42, 0xfe534d42, 0x01021997, 0x65735546, 0x786f4256, 0x5346414f, 0x6b414653,
  0x19830326, 0x00c36400, 0x01161970, 0x47504653, 0x0bd00bd0, 0x7461636f,
])

/** Whether other computers can write to a folder, too. Always false, except on Linux. */
export async function isOnNetwork(folder: string): Promise<boolean> {
  if (process.platform !== 'linux') return false
  const { type } = await statfs(folder).catch(() => ({ type: 0 }))
  // Some numbers are returned as negative ones.
  return REMOTE_FILE_SYSTEMS.has(type >>> 0)
}

/** How many folders all programs of a person together can watch on Linux. */
export function findWatchLimit(): number {
  try {
    return Number(readFileSync('/proc/sys/fs/inotify/max_user_watches', 'utf8'))
  } catch {
    return 8192
  }
}
