import { join } from 'node:path'

/** So long may the path of a socket be everywhere. */
const PATH_LENGTH = 100

/**
 * Where programs of one person find each other: the first of these folders whose path isn't too long, and the same for
 * each start. They must be folders that nobody else can write to, where another user could take the name before us.
 */
export function meetingPlaces(name: string, folders: readonly (string | undefined)[]): string[] {
  // A name there belongs to the person who has taken it.
  if (process.platform === 'win32') return [`\\\\.\\pipe\\${name}`]
  return folders
    .flatMap(folder => (folder ? join(folder, `.${name}`) : []))
    .filter(path => Buffer.byteLength(path) <= PATH_LENGTH)
}
