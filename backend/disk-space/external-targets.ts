import { existsSync, lstatSync, readdirSync, realpathSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { isAbsolute, join } from 'node:path'
import { matchesPattern } from './matches-pattern.ts'
import { type Measure, measureFolder } from './measure-folder.ts'

/** Places in which build output is usually found outside of projects. */
const USUAL = [join(tmpdir(), '*')]
const hasSigns = (part: string) => /[*?]/.test(part)

/** Returns the folders that match a pattern. "**" isn't supported, because it would search through whole trees of folders. */
function expand(pattern: string): string[] {
  if (!isAbsolute(pattern) || pattern.includes('**')) return []
  return pattern
    .split('/')
    .filter(Boolean)
    .reduce<string[]>(
      (places, part) =>
        places.flatMap(place => {
          if (!hasSigns(part)) return existsSync(join(place, part)) ? [join(place, part)] : []
          try {
            return readdirSync(place)
              .filter(name => matchesPattern(name, part))
              .map(name => join(place, name))
          } catch {
            return []
          }
        }),
      ['/'],
    )
}
/** Tells if the person has allowed to clean a folder, by its path or by a pattern. */
export function fitsPattern(path: string, pattern: string): boolean {
  const parts = pattern.trim().split('/').filter(Boolean)
  const names = path.split('/').filter(Boolean)
  return (
    isAbsolute(pattern.trim()) &&
    parts.length === names.length &&
    parts.every((part, at) => part !== '**' && matchesPattern(names[at]!, part))
  )
}

/**
 * Tells if a folder is build output of Cargo, which leaves a certain file there. Only folders that belong to the person count.
 */
export function isCargoTarget(path: string): boolean {
  const found = lstatSync(path, { throwIfNoEntry: false })
  return (
    !!found?.isDirectory() &&
    (!process.getuid || found.uid === process.getuid()) &&
    realpathSync(path) === path &&
    existsSync(join(path, '.rustc_info.json'))
  )
}

export interface CargoTarget extends Measure {
  path: string
}
export async function findCargoTargets({
  patterns,
}: {
  patterns: readonly string[]
}): Promise<CargoTarget[]> {
  const places = new Set([...USUAL, ...patterns].flatMap(expand))
  const found: CargoTarget[] = []
  for (const path of places) {
    const measured = isCargoTarget(path) ? await measureFolder(path, () => false) : null
    if (!measured) continue
    const { apparentBytes, newestMtimeMs, uniqueBytes } = measured
    found.push({ path, apparentBytes, newestMtimeMs, uniqueBytes })
  }
  return found
}
