import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { RunIn } from './submodule-work.ts'

/**
 * Selects files that a filter changes when git stores them. Git may call them unchanged though their committed text lacks a part of
 * them, such as a notebook's outputs. Those of LFS are stored whole.
 */
export const FILTERED = [':(exclude,attr:!filter)', ':(exclude,attr:-filter)', ':(exclude,attr:filter=lfs)']

/** Lists the files of which git has stored only a part, so that no checkout brings back the rest. */
export async function listPartlyStored(place: string, run: RunIn): Promise<string[]> {
  const entries = (await run(['ls-files', '--stage', '-z', '--', ...FILTERED])).split('\0')
  const files = entries.flatMap(entry => {
    const [, id, path] = /^100\d+ ([0-9a-f]+) 0\t(.*)$/s.exec(entry) ?? []
    return id && path ? [{ id, path }] : []
  })
  const found: string[] = []
  for (const { id, path } of files) {
    const text = await readFile(join(place, path), 'utf8').catch(() => null)
    if (text === null) continue
    const stored = await run(['cat-file', '--filters', `--path=${path}`, id]).catch(() => null)
    if (stored !== text) found.push(path)
  }
  return found
}
