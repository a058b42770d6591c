import { statfs } from 'node:fs/promises'

/** By the numbers that Linux gives them: NFS, three kinds of SMB, what WSL shows of Windows, sshfs and its like, VirtualBox. */
const ELSEWHERE = new Set([0x6969, 0x517b, 0xff534d42, 0xfe534d42, 0x01021997, 0x65735546, 0x786f4256])

/** Whether the system hears of all that changes in a folder: on a disk of another machine others may write, too. */
export async function tellsOfChanges(folder: string): Promise<boolean> {
  if (process.platform !== 'linux') return true
  const { type } = await statfs(folder).catch(() => ({ type: 0 }))
  // Some come as negative numbers.
  return !ELSEWHERE.has(type >>> 0)
}
