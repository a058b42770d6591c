import { existsSync, lstatSync, readdirSync, realpathSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import type { DiskHolder } from '@shared/contract/disk-space.ts'
import { isPathInside } from '@shared/paths.ts'
import { requireRepository } from '../git/repository.ts'
import { runGit } from '../git/run-git.ts'
import { findOutputKind, isCustomOutput } from './build-outputs.ts'
import { findContainerWith, findMount, hasLibraryFrom, listPrograms } from './folder-use.ts'
import { joinPlace, listEntries, surveyFolder, walkFolders } from './survey-folder.ts'
import { deleteTree, takeAway } from './take-away.ts'

/** A build that has just ended may go on in a moment. */
const RECENT_MS = 10 * 60_000
const MINUTE = 60_000

export interface OutputPlace {
  /** The checkout. */
  root: string
  /** The folder in it that a build has made; empty for a folder that stands by itself, such as a cache. */
  relativePath: string
  /** Further folders that builds make. */
  patterns?: readonly string[]
  /** What the person was told of, and accepted. */
  agreed?: readonly DiskHolder[]
  /** Where it waits to be deleted, on the same disk. */
  trash?: string
}
const guard = (error: string): DiskHolder => ({ kind: 'guard', error })

/** Programs that use a build's output, or work in the checkout around it: they may read it at any time. */
export function findOutputUsers(places: readonly { root: string; folder: string }[]): (DiskHolder | null)[] {
  const programs = listPrograms()
  return places.map(({ root, folder }) => {
    const worker = programs.find(program => [root, folder].some(place => isPathInside(program.folder, place)))
    if (worker) return { kind: 'process', name: worker.name, pid: worker.pid }
    const user = programs.find(
      program => program.files.some(file => isPathInside(file, folder)) || hasLibraryFrom(program, folder),
    )
    return user ? { kind: 'openFile', name: user.name, pid: user.pid } : null
  })
}

interface Content {
  files: number
  newestMs: number
}
function countContent(folder: string): Content {
  const content: Content = { files: 0, newestMs: 0 }
  for (const { place } of walkFolders(folder)) {
    content.newestMs = Math.max(content.newestMs, lstatSync(place).mtimeMs)
    for (const { name, isFolder } of listEntries(place)) {
      const found = isFolder ? undefined : lstatSync(joinPlace(place, name), { throwIfNoEntry: false })
      if (!found) continue
      content.files++
      content.newestMs = Math.max(content.newestMs, found.mtimeMs)
    }
  }
  return content
}
/** What is as true of the folder under another name. */
function findUses(folder: string, root: string): DiskHolder[] {
  const container = findContainerWith(folder)
  const [user] = findOutputUsers([{ root, folder }])
  return [...(container ? [{ kind: 'process' as const, ...container }] : []), ...(user ? [user] : [])]
}
/** Whether two tell of the same: a minute more makes no difference. */
export const isSameHolder = (one: DiskHolder, other: DiskHolder): boolean =>
  one.kind === other.kind && (!('pid' in one) || !('pid' in other) || one.pid === other.pid)
const withoutAgreed = (holders: readonly DiskHolder[], agreed: readonly DiskHolder[] = []) =>
  holders.filter(holder => !agreed.some(known => isSameHolder(known, holder)))

/** Why a folder can't be deleted whatever anybody says. */
async function findBlock({ root, relativePath, patterns = [] }: OutputPlace): Promise<DiskHolder | null> {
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
  if (!isAlone) {
    const block = await findOwner({ root, relativePath, patterns })
    if (block) return block
  }
  const { repositories, foreign } = surveyFolder(path)
  if (repositories.length || existsSync(join(path, '.git'))) return { kind: 'dirty' }
  return foreign ? guard(`${foreign} belongs to another user.`) : null
}
/** Whether something in a checkout is anything but a build's output. */
async function findOwner({
  root,
  relativePath,
  patterns,
}: Required<Pick<OutputPlace, 'patterns' | 'relativePath' | 'root'>>): Promise<DiskHolder | null> {
  const path = join(root, relativePath)
  const isKnown = !!findOutputKind(basename(path), new Set(readdirSync(dirname(path))))
  if (!isKnown && !isCustomOutput(relativePath, patterns)) return guard('Nothing says that a build made it.')
  const { root: top } = await requireRepository(dirname(path))
  if (realpathSync(top) !== realpathSync(root)) return guard('It belongs to another checkout.')
  const tracked = await runGit(root, [
    '--literal-pathspecs',
    'ls-files',
    '-z',
    '--cached',
    '--',
    relativePath,
  ])
  // It says nothing of what it doesn't ignore.
  const ignored = await runGit(root, ['check-ignore', '--', `${relativePath}/`], { goodCodes: [1] })
  return tracked || !ignored ? { kind: 'dirty' } : null
}

export interface OutputHolders {
  /** It stays whatever the person says. */
  block: DiskHolder | null
  /** Who may still need it. */
  uses: DiskHolder[]
}
export async function findOutputHolders(place: OutputPlace): Promise<OutputHolders> {
  const block = await findBlock(place)
  if (block) return { block, uses: [] }
  const path = join(place.root, place.relativePath)
  const age = Date.now() - countContent(path).newestMs
  const minutesAgo = Math.max(0, Math.floor(age / MINUTE))
  const recent: DiskHolder[] = age < RECENT_MS ? [{ kind: 'recentlyModified', minutesAgo }] : []
  return { block, uses: [...recent, ...findUses(path, place.root)] }
}
/** Why a folder may not go; null when it is a build's output that nobody uses. */
async function findOutputHolder(place: OutputPlace): Promise<DiskHolder | null> {
  const { block, uses } = await findOutputHolders(place)
  return block ?? withoutAgreed(uses, place.agreed)[0] ?? null
}

export const countFiles = (folder: string): number => countContent(folder).files
/** For a plan: whether an output may go now, and how many files would. */
export async function checkOutput(place: OutputPlace): Promise<{ holder: DiskHolder | null; files: number }> {
  const holder = await findOutputHolder(place)
  return { holder, files: holder ? 0 : countFiles(join(place.root, place.relativePath)) }
}

/** Deletes a build's output. Answers why it stays; whoever comes in between finds it whole. */
export async function cleanOutput(place: OutputPlace): Promise<DiskHolder | null> {
  const { agreed, root, relativePath } = place
  const path = join(root, relativePath)
  const held = await findOutputHolder(place)
  if (held) return held
  const before = countContent(path)
  let holder: DiskHolder | null = null
  // Beside the checkout: within it git would tell of all that is being deleted.
  const taken = await takeAway(
    path,
    async moved => {
      const now = countContent(moved)
      if (now.files !== before.files || now.newestMs > before.newestMs) holder = { kind: 'changedSinceScan' }
      else holder = withoutAgreed(findUses(moved, root), agreed)[0] ?? null
      return holder && holder.kind
    },
    place.trash ?? dirname(root),
  )
  if ('reason' in taken) return holder ?? guard(taken.reason)
  await deleteTree(taken.gone)
  return null
}

const MAX_ENTRIES = 40
export interface InspectedOutput extends OutputHolders {
  entries: { name: string; isDir: boolean }[]
  files: number
}
/** For a question about one folder: what is in it, and who needs it. */
export async function inspectOutput(place: OutputPlace): Promise<InspectedOutput> {
  const holders = await findOutputHolders(place)
  if (holders.block) return { ...holders, entries: [], files: 0 }
  const path = join(place.root, place.relativePath)
  const entries = readdirSync(path, { withFileTypes: true }).slice(0, MAX_ENTRIES)
  return {
    ...holders,
    entries: entries.map(entry => ({ name: entry.name, isDir: entry.isDirectory() })),
    files: countFiles(path),
  }
}
