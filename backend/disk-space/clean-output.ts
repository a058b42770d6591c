import { existsSync, lstatSync, readdirSync, realpathSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import type { DiskHolder } from '@shared/contract/disk-space.ts'
import { isPathInside } from '@shared/paths.ts'
import { requireRepository } from '../git/repository.ts'
import { runGit } from '../git/run-git.ts'
import { ecosystemOf } from './build-outputs.ts'
import { findContainerWith, findMount, hasLibraryFrom, listPrograms } from './folder-use.ts'
import { joinPlace, listEntries, surveyFolder, walkFolders } from './survey-folder.ts'
import { deleteTree, takeAway } from './take-away.ts'

/** A build that has just ended may go on in a moment. */
const RECENT_MS = 10 * 60_000
const MINUTE = 60_000

export interface OutputPlace {
  /** The checkout. */
  root: string
  /** The folder in it that a build has made. */
  relativePath: string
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
function findUse(folder: string, root: string): DiskHolder | null {
  const container = findContainerWith(folder)
  if (container) return { kind: 'process', ...container }
  return findOutputUsers([{ root, folder }])[0] ?? null
}

/** Why a folder may not go; null when it is a build's output that nobody uses. */
export async function findOutputHolder({ root, relativePath }: OutputPlace): Promise<DiskHolder | null> {
  const names = relativePath.split('/')
  if (names.some(name => ['', '.', '..', '.git'].includes(name)))
    return guard('This is no place in the worktree.')
  const path = join(root, relativePath)
  const own = lstatSync(path, { throwIfNoEntry: false })
  if (!own) return { kind: 'unknownItem' }
  if (!own.isDirectory() || realpathSync(path) !== path) return guard('A link leads there.')
  const mount = findMount(path)
  if (mount) return guard(`${mount} is mounted there.`)
  if (!ecosystemOf(basename(path), new Set(readdirSync(dirname(path)))))
    return guard('Nothing says that a build made it.')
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
  if (tracked || !ignored) return { kind: 'dirty' }
  const { repositories, foreign } = surveyFolder(path)
  if (repositories.length || existsSync(join(path, '.git'))) return { kind: 'dirty' }
  if (foreign) return guard(`${foreign} belongs to another user.`)
  const age = Date.now() - countContent(path).newestMs
  if (age < RECENT_MS) return { kind: 'recentlyModified', minutesAgo: Math.max(0, Math.floor(age / MINUTE)) }
  return findUse(path, root)
}

export const countFiles = (folder: string): number => countContent(folder).files
/** For a plan: whether an output may go now, and how many files would. */
export async function checkOutput(place: OutputPlace): Promise<{ holder: DiskHolder | null; files: number }> {
  const holder = await findOutputHolder(place)
  return { holder, files: holder ? 0 : countFiles(join(place.root, place.relativePath)) }
}

/** Deletes a build's output. Answers why it stays; whoever comes in between finds it whole. */
export async function cleanOutput(place: OutputPlace): Promise<DiskHolder | null> {
  const { root, relativePath } = place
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
      else holder = findUse(moved, root)
      return holder && holder.kind
    },
    dirname(root),
  )
  if ('reason' in taken) return holder ?? guard(taken.reason)
  await deleteTree(taken.gone)
  return null
}
