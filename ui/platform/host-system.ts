import { getActivePlatformAdapter } from './backend-bridge.ts'
import type { PlatformAdapter } from './platform-adapter.ts'

type HostPlatform = PlatformAdapter['app']['hostPlatform']

/** Returns the operating system on which Orvo runs. A paired phone may have another one. */
export function getHostPlatform(): HostPlatform {
  try {
    return getActivePlatformAdapter().app.hostPlatform || 'unknown'
  } catch {
    return 'unknown'
  }
}

/** Returns what the system calls its file manager. */
export function getFileManagerName(): string {
  return (
    { macos: 'Finder', windows: 'File Explorer', linux: null, unknown: null }[getHostPlatform()] ??
    'file manager'
  )
}

/** Returns what the system calls the place of deleted files. */
export const getTrashName = (): string => (getHostPlatform() === 'windows' ? 'Recycle Bin' : 'Trash')

/** Whether shells can show their commands as blocks. Those of Windows don't mark where a command begins. */
export const hasTerminalBlocks = (): boolean => getHostPlatform() !== 'windows'

/** Writes a path that was made in the page, or partly so, as the system does. */
export const inSystemStyle = (path: string): string =>
  getHostPlatform() === 'windows' ? path.replaceAll('/', '\\') : path
