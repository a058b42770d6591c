import { lstatSync, type Stats } from 'node:fs'
import { setImmediate as breathe } from 'node:timers/promises'
import { findOutputKind, type FoundOutput, isCustomOutput } from '../folders/build-outputs.ts'
import { isFetchedAgain } from '../git/worktrees/only-here.ts'
import { joinPlace, listEntries, type Place } from '../folders/survey-folder.ts'

/** After this many files, other work gets a turn. */
const AT_ONCE = 4000
const BLOCK = 512

export interface Measure {
  /**
   * How many bytes would be free if the folder were deleted. Files that also exist under another name elsewhere (hard links)
   * don't count.
   */
  uniqueBytes: number
  apparentBytes: number
  newestMtimeMs: number
}
export interface MeasuredOutput extends Measure, FoundOutput {
  relativePath: string
  /** True for packages that their package manager fetches again. */
  isFetched: boolean
}
export interface MeasuredFolder extends Measure {
  outputs: MeasuredOutput[]
}

/** Adds up the sizes of files. A file with several names (hard links) only counts if all of them were found. */
class Sum implements Measure {
  uniqueBytes = 0
  apparentBytes = 0
  newestMtimeMs = 0
  private readonly shared = new Map<string, number>()

  add({ blocks, dev, ino, mtimeMs, nlink, size }: Stats, isFolder: boolean): void {
    this.apparentBytes += size
    this.newestMtimeMs = Math.max(this.newestMtimeMs, mtimeMs)
    if (!isFolder && nlink > 1) {
      const key = `${dev}:${ino}`
      const seen = (this.shared.get(key) ?? 0) + 1
      this.shared.set(key, seen)
      if (seen !== nlink) return
    }
    this.uniqueBytes += blocks * BLOCK
  }
  get measure(): Measure {
    const { uniqueBytes, apparentBytes, newestMtimeMs } = this
    return { uniqueBytes, apparentBytes, newestMtimeMs }
  }
}

/** Measures a folder and the build output in it. Links aren't followed, and what can't be read is left out. */
export async function measureFolder(
  path: string,
  isCancelled: () => boolean,
  patterns: readonly string[] = [],
): Promise<MeasuredFolder | null> {
  const whole = new Sum()
  const outputs: (FoundOutput & { relativePath: string; sum: Sum })[] = []
  const waiting: { place: Place; output: Sum | null }[] = [{ place: path, output: null }]
  const top = lstatSync(path, { throwIfNoEntry: false })
  if (top) whole.add(top, true)
  let left = AT_ONCE
  while (waiting.length) {
    const { place, output } = waiting.pop()!
    if (left <= 0) {
      await breathe()
      if (isCancelled()) return null
      left = AT_ONCE
    }
    let entries: ReturnType<typeof listEntries>
    try {
      entries = listEntries(place)
    } catch {
      continue
    }
    left -= entries.length + 1
    const beside = output ? null : new Set(entries.map(({ name }) => name.toString()))
    for (const { name, isFolder } of entries) {
      const inner = joinPlace(place, name)
      const found = lstatSync(inner, { throwIfNoEntry: false })
      if (!found) continue
      let sum = output
      const relativePath = beside && isFolder ? inner.toString().slice(path.length + 1) : ''
      const kind =
        beside && isFolder
          ? (findOutputKind(name.toString(), beside) ??
            (isCustomOutput(relativePath, patterns)
              ? { ecosystem: 'custom' as const, folderKind: null }
              : null))
          : null
      if (kind) {
        sum = new Sum()
        outputs.push({ relativePath, ...kind, sum })
      }
      whole.add(found, isFolder)
      sum?.add(found, isFolder)
      if (isFolder) waiting.push({ place: inner, output: sum })
    }
  }
  return {
    ...whole.measure,
    outputs: outputs.map(({ sum, ...output }) => ({
      ...output,
      ...sum.measure,
      isFetched: isFetchedAgain(path, output.relativePath),
    })),
  }
}
