import { existsSync, lstatSync, readdirSync, realpathSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { isAbsolute, join } from 'node:path'
import { matchesPattern } from './matches-pattern.ts'
import { type Measure, measureFolder } from './measure-folder.ts'

/** Where people put the output of builds that shouldn't fill a project. */
const USUAL = [join(tmpdir(), '*')]
const hasSigns = (part: string) => /[*?]/.test(part)

/** Folders that fit a pattern, part by part: it is never searched in whole trees. */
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
/** Whether the person allowed a folder by its name or a pattern, part by part. */
export function fitsPattern(path: string, pattern: string): boolean {
  const parts = pattern.trim().split('/').filter(Boolean)
  const names = path.split('/').filter(Boolean)
  return (
    isAbsolute(pattern.trim()) &&
    parts.length === names.length &&
    parts.every((part, at) => part !== '**' && matchesPattern(names[at]!, part))
  )
}

/** What Cargo itself leaves at the top of each, in a folder of the person. */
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
/** Build output of Cargo outside of any checkout. */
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
