import { readFileSync } from 'node:fs'

/** The same for all computers that have no id. Most containers have none, but another name at each start. */
const NO_ID = 'unknown'

/** Returns an id that stays the same when the computer is renamed. Only Linux has one. */
export function readComputerId(): string {
  try {
    return readFileSync('/etc/machine-id', 'utf8').trim() || NO_ID
  } catch {
    return NO_ID
  }
}
