import { join } from 'node:path'

/** The longest socket path that all systems support. */
const PATH_LENGTH = 100

/**
 * Socket paths at which programs of the same person find each other. Programs use the first one that works. Other users must not
 * be able to write to these folders, or they could create the socket first.
 */
export function meetingPlaces(name: string, folders: readonly (string | undefined)[]): string[] {
  // On Windows the name of a pipe belongs to the user who created it.
  if (process.platform === 'win32') return [`\\\\.\\pipe\\${name}`]
  return folders
    .flatMap(folder => (folder ? join(folder, `.${name}`) : []))
    .filter(path => Buffer.byteLength(path) <= PATH_LENGTH)
}
