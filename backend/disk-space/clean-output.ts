import { existsSync, lstatSync, readdirSync, realpathSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import type { DiskHolder } from '@shared/contract/disk-space.ts'
import { isPathInside } from '@shared/paths.ts'
import { requireRepository } from '../git/repository.ts'
import { runGit } from '../git/run-git.ts'
import { canBeRebuilt } from './build-folders.ts'
import { findOutputKind, isCustomOutput } from './build-outputs.ts'
import { isCargoTarget } from './external-targets.ts'
import {
  findContainerWith,
  findMount,
  hasLibraryFrom,
  listForeignMounts,
  listPrograms,
  type Program,
} from './folder-use.ts'
import { createProtection, findProtection } from './matches-pattern.ts'
import { joinPlace, listEntries, surveyFolder, walkFolders } from './survey-folder.ts'
import { deleteTree, takeAway } from './take-away.ts'

/** A build that has just ended may continue soon. */
const RECENT_MS = 10 * 60_000
const MINUTE = 60_000

export interface OutputPlace {
  /** The checkout. */
  root: string
  /** The build output, relative to `root`; empty for a folder outside of a checkout, such as a cache. */
  relativePath: string
  /** The person's own patterns for build output. */
  patterns?: readonly string[]
  /** Patterns of files that are never deleted. */
  protect?: readonly string[]
  /** Time of the newest file that the person knows of. With a newer one the folder is kept. */
  newestMs?: number
  /** A Cargo target outside of any checkout, which only its content identifies. */
  isCargoTarget?: boolean
  /** Whether the project may be in a subfolder of its repository. */
  mayLieDeeper?: boolean
  /** The person wasn't asked, so the folder is kept if its use can't be determined. */
  isUnasked?: boolean
  /** Uses of the folder that the person has seen and accepted. */
  agreed?: readonly DiskHolder[]
  /** The folder is moved to this one before it is deleted. Must be on the same disk. */
  trash?: string
}
const guard = (error: string): DiskHolder => ({ kind: 'guard', error })

export interface UsedPlace {
  root: string
  folder: string
  /** The whole checkout is to be removed, so idle shells in it count as well. */
  isWhole?: boolean
  /** The person wasn't asked, so the folder counts as used if that can't be determined. */
  isUnasked?: boolean
}
function listUsers(
  { root, folder, isWhole }: UsedPlace,
  programs: readonly Program[],
  foreign = listForeignMounts(),
): DiskHolder[] {
  const container = findContainerWith(folder, foreign)
  const users = programs.flatMap((program): DiskHolder[] => {
    const { files, isWaiting, name, pid } = program
    if (isWaiting && !isWhole) return []
    if ([root, folder].some(place => isPathInside(program.folder, place)))
      return [isWaiting ? { kind: 'terminal', title: name } : { kind: 'process', name, pid }]
    const isUser = files.some(file => isPathInside(file, folder)) || hasLibraryFrom(program, folder)
    return isUser ? [{ kind: 'openFile', name, pid }] : []
  })
  return [...(container ? [{ kind: 'process' as const, ...container }] : []), ...users]
}
/**
 * The first program or container that uses each place. Any program that runs in the checkout counts, because it may read the
 * output at any time.
 */
export function findOutputUsers(places: readonly UsedPlace[]): (DiskHolder | null)[] {
  const [programs, foreign] = [listPrograms(), listForeignMounts()]
  return places.map(place => {
    if (!programs && place.isUnasked) return { kind: 'partialActivity' }
    return listUsers(place, programs ?? [], foreign)[0] ?? null
  })
}

interface Content {
  files: number
  newestMs: number
  /** A protected file in the folder, in a message with its pattern. */
  guarded: string | null
}
function countContent(folder: string, protect: readonly string[] = []): Content {
  const content: Content = { files: 0, newestMs: 0, guarded: null }
  const protects = protect.length ? createProtection(protect) : null
  for (const { place } of walkFolders(folder)) {
    content.newestMs = Math.max(content.newestMs, lstatSync(place).mtimeMs)
    for (const { name, isFolder } of listEntries(place)) {
      const inner = joinPlace(place, name)
      const pattern = content.guarded === null && protects?.(inner.toString(), true)
      if (pattern) content.guarded = `The settings protect ${pattern}, and ${inner.toString()} is in it.`
      const found = isFolder ? undefined : lstatSync(inner, { throwIfNoEntry: false })
      if (!found) continue
      content.files++
      content.newestMs = Math.max(content.newestMs, found.mtimeMs)
    }
  }
  return content
}
/** Uses that can be found after the folder was renamed as well. */
function findUses(folder: string, { isUnasked, root }: OutputPlace): DiskHolder[] {
  const programs = listPrograms()
  if (!programs && isUnasked) return [{ kind: 'partialActivity' }]
  return listUsers({ root, folder }, programs ?? [])
}
/** Whether two holders are the same. The minutes since a change may differ. */
export const isSameHolder = (one: DiskHolder, other: DiskHolder): boolean =>
  one.kind === other.kind && (!('pid' in one) || !('pid' in other) || one.pid === other.pid)
const withoutAgreed = (holders: readonly DiskHolder[], agreed: readonly DiskHolder[] = []) =>
  holders.filter(holder => !agreed.some(known => isSameHolder(known, holder)))

/** Why a folder may never be deleted, even if the person asks for it. */
async function findBlock(place: OutputPlace): Promise<DiskHolder | null> {
  const { root, relativePath } = place
  const isAlone = relativePath === ''
  const names = isAlone ? [] : relativePath.split('/')
  if (names.some(name => ['', '.', '..', '.git'].includes(name)))
    return guard('This is no place in the worktree.')
  const path = join(root, relativePath)
  const own = lstatSync(path, { throwIfNoEntry: false })
  if (!own) return { kind: 'unknownItem' }
  if (!own.isDirectory() || realpathSync(path) !== path) return guard('A link leads there.')
  const mount = findMount(path)
  if (mount) return guard(`${mount} is mounted there.`)
  if (place.isCargoTarget && !isCargoTarget(path)) return guard('Cargo did not make what is there now.')
  if (!isAlone) {
    const block = await findOwner(place)
    if (block) return block
  }
  const { repositories, foreign } = surveyFolder(path)
  if (repositories.length || existsSync(join(path, '.git'))) return { kind: 'dirty' }
  return foreign ? guard(`${foreign} belongs to another user.`) : null
}
/** Why a folder in a checkout isn't mere build output. */
async function findOwner({
  mayLieDeeper,
  patterns = [],
  relativePath,
  root,
}: OutputPlace): Promise<DiskHolder | null> {
  const path = join(root, relativePath)
  const isKnown = !!findOutputKind(basename(path), new Set(readdirSync(dirname(path))))
  if (!isKnown && !isCustomOutput(relativePath, patterns)) return guard('Nothing says that a build made it.')
  const { root: top } = await requireRepository(dirname(path))
  const [around, own] = [realpathSync(top), realpathSync(root)]
  if (around !== own && !(mayLieDeeper && isPathInside(own, around)))
    return guard('It belongs to another checkout.')
  const tracked = await runGit(root, [
    '--literal-pathspecs',
    'ls-files',
    '-z',
    '--cached',
    '--',
    relativePath,
  ])
  // `check-ignore` prints nothing for a path that isn't ignored.
  const ignored = await runGit(root, ['check-ignore', '--', `${relativePath}/`], { goodCodes: [1] })
  return tracked || !ignored ? { kind: 'dirty' } : null
}

export interface OutputHolders {
  /** Why the folder can't be deleted, even if the person wants it. */
  block: DiskHolder | null
  /** Programs and other reasons why it may still be needed. */
  uses: DiskHolder[]
  files: number
}
async function look(place: OutputPlace): Promise<OutputHolders & { newestMs: number }> {
  const block = await findBlock(place)
  const held = (holder: DiskHolder) => ({ block: holder, uses: [], files: 0, newestMs: 0 })
  if (block) return held(block)
  const path = join(place.root, place.relativePath)
  const pattern = findProtection(path, place.protect ?? [])
  if (pattern) return held(guard(`The settings protect ${pattern}.`))
  const { files, guarded, newestMs } = countContent(path, place.protect)
  if (guarded) return held(guard(guarded))
  // The person chose the folder as it was at the scan.
  if (place.newestMs !== undefined && newestMs > place.newestMs) return held({ kind: 'changedSinceScan' })
  const age = Date.now() - newestMs
  const minutesAgo = Math.max(0, Math.floor(age / MINUTE))
  const recent: DiskHolder[] = age < RECENT_MS ? [{ kind: 'recentlyModified', minutesAgo }] : []
  return { block, uses: [...recent, ...findUses(path, place)], files, newestMs }
}
export async function findOutputHolders(place: OutputPlace): Promise<OutputHolders> {
  const { block, files, uses } = await look(place)
  return { block, uses, files }
}

export const countFiles = (folder: string): number => countContent(folder).files
/** Whether an output can be deleted now, and how many files it has. */
export async function checkOutput(place: OutputPlace): Promise<{ holder: DiskHolder | null; files: number }> {
  const { block, files, uses } = await look(place)
  const holder = block ?? withoutAgreed(uses, place.agreed)[0] ?? null
  return { holder, files: holder ? 0 : files }
}

export interface CleanedOutput {
  holder: DiskHolder | null
  /** Set when write protection had to be removed first. */
  fallback?: 'chmod'
}
/** Deletes a build's output. It is moved away first and checked again, and moved back if it is in use. */
export async function cleanOutput(place: OutputPlace): Promise<CleanedOutput> {
  const { agreed, root, relativePath } = place
  const path = join(root, relativePath)
  const before = await look(place)
  const held = before.block ?? withoutAgreed(before.uses, agreed)[0]
  if (held) return { holder: held }
  let holder: DiskHolder | null = null
  // Moved out of the checkout, or git would list its files while they are deleted.
  const taken = await takeAway(
    path,
    async moved => {
      const now = countContent(moved)
      if (now.files !== before.files || now.newestMs > before.newestMs) holder = { kind: 'changedSinceScan' }
      else holder = withoutAgreed(findUses(moved, place), agreed)[0] ?? null
      return holder && holder.kind
    },
    place.trash ?? dirname(root),
  )
  if ('reason' in taken) return { holder: holder ?? guard(taken.reason) }
  const { hadToUnlock } = await deleteTree(taken.gone)
  return { holder: null, ...(hadToUnlock && { fallback: 'chmod' }) }
}

/** Finds a protected file in the build output of a worktree that is to be removed. */
export async function findProtectedOutput({
  path,
  protect,
}: {
  path: string
  protect: readonly string[]
}): Promise<string | null> {
  const status = await runGit(path, ['status', '--porcelain', '-z', '--ignored=matching', '--no-renames'])
  const made = status
    .split('\0')
    .flatMap(entry => (entry.startsWith('!! ') ? entry.slice(3).replace(/\/$/, '') : []))
    .filter(name => canBeRebuilt(path, name))
  for (const name of made) {
    const place = join(path, name)
    const pattern = findProtection(place, protect)
    if (pattern) return `The settings protect ${pattern}.`
    const { guarded } = lstatSync(place).isDirectory() ? countContent(place, protect) : { guarded: null }
    if (guarded) return guarded
  }
  return null
}

const MAX_ENTRIES = 40
export interface InspectedOutput extends OutputHolders {
  entries: { name: string; isDir: boolean }[]
}
export async function inspectOutput(place: OutputPlace): Promise<InspectedOutput> {
  const holders = await findOutputHolders(place)
  if (holders.block) return { ...holders, entries: [] }
  const path = join(place.root, place.relativePath)
  const entries = readdirSync(path, { withFileTypes: true }).slice(0, MAX_ENTRIES)
  return {
    ...holders,
    entries: entries.map(entry => ({ name: entry.name, isDir: entry.isDirectory() })),
  }
}
