import { lstatSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { RunIn } from './submodule-work.ts'

/**
 * Selects files that a filter changes when git stores them. Their committed text may lack a part, such as a notebook's outputs,
 * and git still calls them unchanged. Files of LFS are left out, because they are stored whole.
 */
export const FILTERED = [':(exclude,attr:!filter)', ':(exclude,attr:-filter)', ':(exclude,attr:filter=lfs)']

/** Lists the files of which git has stored only a part, so that no checkout brings back the rest. */
export async function listPartlyStored(place: string, run: RunIn): Promise<string[]> {
  const entries = (await run(['ls-files', '--stage', '-z', '--', ...FILTERED])).split('\0')
  const files = entries.flatMap(entry => {
    const [, id, path] = /^100\d+ ([0-9a-f]+) 0\t(.*)$/s.exec(entry) ?? []
    const isThere = path && lstatSync(join(place, path), { throwIfNoEntry: false })?.isFile()
    return id && isThere && !path.includes('\n') ? [{ id, path }] : []
  })
  if (!files.length) return []
  // Git stores most files unchanged, and one process finds all of these. Each of the others needs a process of its own.
  const paths = files.map(({ path }) => `${path}\n`).join('')
  const whole = (await run(['hash-object', '--no-filters', '--stdin-paths'], paths)).split('\n')
  const found: string[] = []
  for (const { id, path } of files.filter((file, at) => file.id !== whole[at])) {
    const text = await readFile(join(place, path), 'utf8').catch(() => null)
    if (text === null) continue
    const stored = await run(['cat-file', '--filters', `--path=${path}`, id]).catch(() => null)
    if (stored !== text) found.push(path)
  }
  return found
}
