import { existsSync, lstatSync, readdirSync, realpathSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { isAbsolute, join, parse } from 'node:path'
import { inRealFolder } from '@system/places.ts'
import { formsOfPattern, matchesPattern, withSlashes } from '../folders/matches-pattern.ts'
import { type Measure, measureFolder } from './measure-folder.ts'

/** Places in which build output is usually found outside of projects. */
const USUAL = [join(tmpdir(), '*')]
const hasSigns = (part: string) => /[*?]/.test(part)

/** Returns the folders that match a pattern. "**" isn't supported, because it would search through whole trees of folders. */
function expand(pattern: string): string[] {
  if (!isAbsolute(pattern) || pattern.includes('**')) return []
  const { root } = parse(pattern)
  return withSlashes(pattern.slice(root.length))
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
      [root],
    )
}
/** Tells if the person has allowed to clean a folder, by its path or by a pattern. */
export function fitsPattern(path: string, pattern: string): boolean {
  const names = withSlashes(path).split('/').filter(Boolean)
  return formsOfPattern(pattern.trim()).some(form => {
    const parts = form.split('/').filter(Boolean)
    return (
      isAbsolute(form) &&
      parts.length === names.length &&
      parts.every((part, at) => part !== '**' && matchesPattern(names[at]!, part))
    )
  })
}

/** Names that Cargo and its tools give to what they put into a build folder. */
const MADE_BY_CARGO =
  /^(\.cargo-lock|\.rustc_info\.json|\.future-incompat-report\.json|CACHEDIR\.TAG|doc|package|tmp|criterion|nextest|flycheck\d*|rust-analyzer)$/
/** Files that Cargo puts into the folder of each build profile and of each target platform. */
const MARKS = ['.cargo-lock', '.fingerprint', 'CACHEDIR.TAG']

/**
 * Tells if a folder is build output of Cargo and holds nothing else: with `--target-dir .`, Cargo builds beside the sources. Only
 * folders that belong to the person count.
 */
export function isCargoTarget(path: string): boolean {
  const found = lstatSync(path, { throwIfNoEntry: false })
  return (
    !!found?.isDirectory() &&
    (!process.getuid || found.uid === process.getuid()) &&
    realpathSync(path) === path &&
    existsSync(join(path, '.rustc_info.json')) &&
    readdirSync(path).every(
      name => MADE_BY_CARGO.test(name) || MARKS.some(mark => existsSync(join(path, name, mark))),
    )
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
  const places = new Set([...USUAL, ...patterns].flatMap(expand).map(inRealFolder))
  const found: CargoTarget[] = []
  for (const path of places) {
    const measured = isCargoTarget(path) ? await measureFolder(path, () => false) : null
    if (!measured) continue
    const { apparentBytes, newestMtimeMs, uniqueBytes } = measured
    found.push({ path, apparentBytes, newestMtimeMs, uniqueBytes })
  }
  return found
}
