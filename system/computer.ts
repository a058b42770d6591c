import { readFileSync } from 'node:fs'

/** Returns an id that a computer keeps when it is renamed. Null if the system has none in a file. */
export function readComputerId(): string | null {
  if (process.platform !== 'linux') return null
  try {
    return readFileSync('/etc/machine-id', 'utf8').trim() || null
  } catch {
    return null
  }
}
