/*
 * Exports settings to a path that the caller names, and reads such a file back if it isn't too
 * large.
 */
import { randomUUID } from 'node:crypto'
import { writeFile } from 'node:fs/promises'
import { move, remove } from '@system/files.ts'
import { readPlainFile } from '../read-plain-file.ts'
import type { Handlers } from '../service.ts'

const MAX_BYTES = 1024 * 1024

export const settingsFileHandlers: Handlers = {
  async export_settings_file({ path, contents }) {
    // Written beside the target and moved at the end, so a failed write leaves no half file under
    // the final name.
    const unfinished = `${path}.${randomUUID()}.part`
    try {
      await writeFile(unfinished, contents, { mode: 0o600 })
      await move(unfinished, path)
    } catch (error) {
      await remove(unfinished)
      throw error
    }
    return null
  },
  async read_settings_file({ path }) {
    const bytes = await readPlainFile(path, MAX_BYTES)
    if (!bytes) throw new Error('Settings file is larger than 1 MB')
    return String(bytes)
  },
}
