import { readFileSync } from 'node:fs'
import { statfs } from 'node:fs/promises'

/**
 * Linux's numbers of network and shared file systems: NFS, three kinds of SMB, Windows folders in WSL, FUSE such as sshfs, and
 * VirtualBox.
 */
const REMOTE_FILE_SYSTEMS = new Set([
  0x6969, 0x517b, 0xff534d42, 0xfe534d42, 0x01021997, 0x65735546, 0x786f4256,
])

/** Whether the system reports all changes in a folder. On a network disk, other computers can write without that. */
export async function tellsOfChanges(folder: string): Promise<boolean> {
  if (process.platform !== 'linux') return true
  const { type } = await statfs(folder).catch(() => ({ type: 0 }))
  // Some numbers are returned as negative ones.
  return !REMOTE_FILE_SYSTEMS.has(type >>> 0)
}

/** How many folders all programs of a person together can watch on Linux. */
export function findWatchLimit(): number {
  try {
    return Number(readFileSync('/proc/sys/fs/inotify/max_user_watches', 'utf8'))
  } catch {
    return 8192
  }
}
