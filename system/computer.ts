import { readFileSync } from 'node:fs'

/** Returns an id that stays the same when the computer is renamed. Null if the system doesn't have one. */
export function readComputerId(): string | null {
  if (process.platform !== 'linux') return null
  try {
    return readFileSync('/etc/machine-id', 'utf8').trim() || null
  } catch {
    return null
  }
}
