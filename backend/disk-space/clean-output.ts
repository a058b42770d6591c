import { existsSync, lstatSync, readdirSync, realpathSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import type { DiskHolder } from '@shared/contract/disk-space.ts'
import { isPathInside } from '@shared/paths.ts'
import { requireRepository } from '../git/repository.ts'
import { runGit } from '../git/run-git.ts'
import { isTrusted } from '../git/trust.ts'
import { findOutputKind, isCustomOutput } from '../folders/build-outputs.ts'
import { isCargoTarget } from './external-targets.ts'
import {
  findContainerWith,
  findMount,
  hasLibraryFrom,
  listForeignMounts,
  listPrograms,
  type Program,
} from '../folders/folder-use.ts'
import { createProtection, findProtection } from '../folders/matches-pattern.ts'
import { comesBack } from '../git/worktrees/only-here.ts'
import { joinPlace, listEntries, surveyFolder, walkFolders } from '../folders/survey-folder.ts'
import { deleteTree, takeAway } from '../folders/remove-folder.ts'

/** A folder that was changed within this time may still be needed, because a build that has just ended is often continued. */
const RECENT_MS = 10 * 60_000
const MINUTE = 60_000

export interface OutputPlace {
  /** Root folder of the checkout. */
  root: string
  /** Path of the build output, relative to `root`. Empty for a folder outside of a checkout, such as a cache. */
  relativePath: string
  /** The person's own patterns for build output. */
  patterns?: readonly string[]
  /** Patterns for files that must never be deleted. */
  protect?: readonly string[]
  /** Time of the newest file when the person saw the folder. If there is a newer one by now, the folder is kept. */
  newestMs?: number
  /** True for build output of Cargo outside of any checkout. It can only be recognised by its content. */
  isCargoTarget?: boolean
  /** True if the project may be in a subfolder of its repository. */
  mayLieDeeper?: boolean
  /** True if the person wasn't asked. The folder is then kept if nobody can tell whether it is in use. */
  isUnasked?: boolean
  /** Programs and other reasons to keep the folder that the person has seen and accepted. */
  agreed?: readonly DiskHolder[]
  /** The folder is moved in here before it is deleted. Has to be on the same disk. */
  trash?: string
}
const guard = (error: string): DiskHolder => ({ kind: 'guard', error })

export interface UsedPlace {
  root: string
  folder: string
  /** True if the whole checkout is to be removed. Then even a shell that does nothing counts as a user. */
  isWhole?: boolean
  /** True if the person wasn't asked. The folder then counts as used if nobody can tell. */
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
 * Finds the first program or container that uses each folder. Every program that runs in the checkout counts, because it may read
 * the build output at any time.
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
  /** Message about a protected file in the folder, with the pattern that protects it. Null if there is none. */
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
/** Finds programs that use a folder. That also works after the folder was renamed. */
function findUses(folder: string, { isUnasked, root }: OutputPlace): DiskHolder[] {
  const programs = listPrograms()
  if (!programs && isUnasked) return [{ kind: 'partialActivity' }]
  return listUsers({ root, folder }, programs ?? [])
}
/** Tells if two reasons to keep a folder are the same. The number of minutes since its last change may differ. */
export const isSameHolder = (one: DiskHolder, other: DiskHolder): boolean =>
  one.kind === other.kind && (!('pid' in one) || !('pid' in other) || one.pid === other.pid)
const withoutAgreed = (holders: readonly DiskHolder[], agreed: readonly DiskHolder[] = []) =>
  holders.filter(holder => !agreed.some(known => isSameHolder(known, holder)))

/** Finds a reason why a folder may never be deleted, even if the person asks for it. Null if there is none. */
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
    // Only git can tell what else is in the folder.
    if (!isTrusted(dirname(path))) return guard("You haven't trusted its repository yet.")
    const block = await findOtherContent(place)
    if (block) return block
  }
  const { repositories, foreign } = surveyFolder(path)
  if (repositories.length || existsSync(join(path, '.git'))) return { kind: 'dirty' }
  return foreign ? guard(`${foreign} belongs to another user.`) : null
}
/** Finds a reason why a folder in a checkout isn't mere build output, for example because git tracks files in it. */
async function findOtherContent({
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
  // If the path isn't ignored, git prints nothing.
  const ignored = await runGit(root, ['check-ignore', '--', `${relativePath}/`], { goodCodes: [1] })
  return tracked || !ignored ? { kind: 'dirty' } : null
}

export interface OutputHolders {
  /** Why the folder can't be deleted, even if the person wants it. Null if it can. */
  block: DiskHolder | null
  /** Programs that use the folder, and other reasons why it may still be needed. */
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
  // The person chose the folder as it was at the last scan. It has changed since, so it is kept.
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
/** Tells if a folder with build output can be deleted now, and how many files it has. */
export async function checkOutput(place: OutputPlace): Promise<{ holder: DiskHolder | null; files: number }> {
  const { block, files, uses } = await look(place)
  const holder = block ?? withoutAgreed(uses, place.agreed)[0] ?? null
  return { holder, files: holder ? 0 : files }
}

export interface CleanedOutput {
  holder: DiskHolder | null
  /** Set if the files were write-protected and that had to be changed first. */
  fallback?: 'chmod'
}
/** Deletes a folder with build output. It is moved away first and checked again. If it is in use, it is moved back. */
export async function cleanOutput(place: OutputPlace): Promise<CleanedOutput> {
  const { agreed, root, relativePath } = place
  const path = join(root, relativePath)
  const before = await look(place)
  const held = before.block ?? withoutAgreed(before.uses, agreed)[0]
  if (held) return { holder: held }
  let holder: DiskHolder | null = null
  // Moves the folder out of the checkout. Otherwise, git would list its files while they are being deleted.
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

/** Finds a file that matches `protect` among those of a worktree that would be deleted with it without a question. */
export async function findProtectedOutput({
  path,
  protect,
}: {
  path: string
  protect: readonly string[]
}): Promise<string | null> {
  // Git lists no ignored files where the person has it hide new ones.
  const options = ['--untracked-files=normal', '--ignored=matching', '--no-renames']
  const status = await runGit(path, ['status', '--porcelain', '-z', ...options])
  const made = status
    .split('\0')
    .flatMap(entry => (entry.startsWith('!! ') ? entry.slice(3).replace(/\/$/, '') : []))
    .filter(name => comesBack(path, name))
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
