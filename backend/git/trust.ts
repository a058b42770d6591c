import { createHash } from 'node:crypto'
import {
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  realpathSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { KnownError } from '@shared/errors.ts'
import { isPathInside } from '@shared/paths.ts'
import { removeFileSync } from '@system/files.ts'
import { listServers } from '../agents/mcp/listed-servers.ts'
import { whenAnswering } from '../answering-folders.ts'
import { dataFolder } from '../data-folder.ts'
import { writeWholeFile } from '../write-whole-file.ts'
import type { GitFolders } from './ask-git.ts'
import { findGitDir, followFile } from './branch-of-folder.ts'
import { findStranger, noteOwn } from './whose-commits.ts'

/** A `.git` and the folder to which it leads. They differ if `.git` is a file or a link, as in worktrees and submodules. */
interface Checkout {
  link: string
  gitDir: string
}

const resolveLinks = (path: string) => (existsSync(path) ? realpathSync.native(path) : path)

/**
 * Tells if git looks no further than this `.git`. It passes over a folder without HEAD: some agents leave empty ones behind, where
 * they have kept their commands from writing.
 */
function endsSearch(link: string): boolean {
  if (!existsSync(link)) return false
  try {
    return (
      !statSync(link).isDirectory() || lstatSync(join(link, 'HEAD'), { throwIfNoEntry: false }) !== undefined
    )
  } catch {
    return true // What can't be read isn't trusted.
  }
}
/** Finds the `.git` that git would use in a folder. Doesn't start git, because that isn't safe yet. */
export function findCheckout(folder: string): Checkout | null {
  const link = join(folder, '.git')
  const above = dirname(folder)
  if (!endsSearch(link)) return above === folder ? null : findCheckout(above)
  // A `.git` that leads nowhere stands for itself. The trust in it isn't for a folder that appears there later.
  return { link, gitDir: findGitDir(folder) ?? link }
}
/** Tells if a `.git` leads to a repository that is gone. */
const isLost = ({ link, gitDir }: Checkout): boolean => link === gitDir && !statSync(link).isDirectory()
/**
 * Explains why work can't go on in a worktree: its folder is gone, or only its repository, for example because the project was
 * deleted and cloned again. Null if it can.
 */
export function findWorktreeLoss(folder: string): string | null {
  if (!existsSync(folder)) return `The worktree ${folder} is gone.`
  const checkout = findCheckout(folder)
  return checkout && isLost(checkout)
    ? `The repository of the worktree ${folder} is gone. Its files are still there.`
    : null
}
/**
 * Returns the file whose existence records that the person trusts a git folder. `link` is the `.git` that leads there from
 * elsewhere. Another folder at the same path has another record.
 */
function recordOf(gitDir: string, link = gitDir): string {
  const { birthtimeMs, ino } = statSync(gitDir, { throwIfNoEntry: false }) ?? {}
  // The null keeps the records of earlier versions valid.
  const name = createHash('sha256')
    .update(JSON.stringify([link, [ino, birthtimeMs].join(), null]))
    .digest('hex')
  return join(dataFolder(), 'trusted-repositories', name)
}

const noteTrust = (record: string, text: string): void => {
  mkdirSync(dirname(record), { recursive: true, mode: 0o700 })
  writeFileSync(record, text)
}

/** Matches the git folders of worktrees and submodules, which lie in that of their repository. */
const WITHIN_REPOSITORY = /^(.+)[\\/](?:modules|worktrees)[\\/]/s
export function isTrustedGitDir(gitDir: string): boolean {
  const repository = WITHIN_REPOSITORY.exec(gitDir)?.[1]
  return existsSync(recordOf(gitDir)) || (repository !== undefined && isTrustedGitDir(repository))
}
/** Finds the checkout of which another one is a submodule. */
function findOuter({ link, gitDir }: Checkout): Checkout | null {
  const outer = findCheckout(dirname(dirname(link)))
  return outer && isPathInside(gitDir, join(outer.gitDir, 'modules')) ? outer : null
}
/** Worktrees and submodules need no trust of their own. But a stranger's `.git` may lead to any repository of the person, too. */
function isTrustedCheckout(checkout: Checkout): boolean {
  const { link, gitDir } = checkout
  if (existsSync(recordOf(gitDir, link))) return true
  const isWorktree = link !== gitDir && followFile(gitDir, 'gitdir') === link
  if (isWorktree) return isTrustedGitDir(gitDir)
  const outer = findOuter(checkout)
  return outer !== null && isTrustedCheckout(outer)
}
/** Tells if git may run in a folder: Orvo made or cloned the repository there, or the person trusts it, or there is none. */
export function isTrusted(folder: string): boolean {
  const checkout = existsSync(folder) ? findCheckout(resolveLinks(folder)) : null
  return !checkout || isTrustedCheckout(checkout)
}
/** Lets git run in the repository to which a folder belongs, and in all its worktrees. Returns the folder that these share. */
function noteRepository(folder: string): string | null {
  const checkout = findCheckout(resolveLinks(folder))
  if (!checkout) return null
  const { link, gitDir } = checkout
  const commonDir = followFile(gitDir, 'commondir') ?? gitDir
  noteTrust(recordOf(gitDir, link), link)
  noteTrust(recordOf(commonDir), link)
  return commonDir
}
/** Writes down that the person trusts the repository to which a folder belongs, or a project outside of any. */
export function trustRepository(folder: string): void {
  const commonDir = noteRepository(folder)
  if (commonDir) removeFileSync(recordOf(commonDir, CLONED))
  else noteTrust(recordOf(resolveLinks(findProject(folder) ?? folder)), folder)
  noteServers(folder)
}
/** Returns the file that lists the trusted MCP servers of a repository, or of a project that is in none. */
function serversFileOf(folder: string): string {
  const gitDir = findCheckout(resolveLinks(folder))?.gitDir
  const place = gitDir
    ? (followFile(gitDir, 'commondir') ?? gitDir)
    : resolveLinks(findProject(folder) ?? folder)
  return recordOf(place, 'MCP servers')
}
export function listTrustedServers(folder: string): string[] {
  const file = serversFileOf(folder)
  return existsSync(file) ? (JSON.parse(readFileSync(file, 'utf8')) as string[]) : []
}
/**
 * Adds the MCP servers that a project's files name to those that the person trusts. Otherwise, the person would be asked again about
 * the same files.
 */
function noteServers(folder: string): void {
  const [before, servers] = [listTrustedServers(folder), listServers(folder)]
  // Written whole or not at all. On a full disk, a part of the list would remain, and no agent could read it.
  if (servers.some(name => !before.includes(name)))
    writeWholeFile(serversFileOf(folder), JSON.stringify([...new Set([...before, ...servers])]))
}
/** Tells if the repository of a folder is one that the person trusted at its former path. A copy of the repository isn't. */
export function hasMoved(from: string, to: string): boolean {
  const link = join(to, '.git')
  if (endsSearch(link)) return existsSync(recordOf(link, join(from, '.git')))
  // The project may be a subfolder of its repository.
  return dirname(to) !== to && basename(from) === basename(to) && hasMoved(dirname(from), dirname(to))
}
/** Keeps the trust in a repository or project whose folder was moved. */
export function keepTrust(from: string, to: string): void {
  if (hasMoved(from, to)) noteRepository(to)
  else if (!findCheckout(to) && existsSync(recordOf(to, from))) noteTrust(recordOf(to), to)
}

/**
 * Takes the place of the path of `.git` in a record. It says that Orvo has cloned the repository, and that the person hasn't
 * answered yet for its files.
 */
const CLONED = 'cloned by Orvo'
const OWN_COMMITS = 'own commits'
/**
 * Lets git work in a repository that Orvo has just cloned or created. Its settings are harmless, as git has written them here, but the
 * person may not have answered yet for the files.
 */
export function noteMadeRepository(folder: string): void {
  const isEmpty = readdirSync(folder).every(name => name === '.git')
  if (isEmpty || existsSync(recordOf(folder))) return trustRepository(folder)
  noteTrust(recordOf(join(resolveLinks(folder), '.git'), CLONED), folder)
  noteRepository(folder)
}

/** A question to the person: may the files of somebody else run, such as their hooks, scripts and settings of agents? */
export interface TrustQuestion {
  /** Tells whose files these are, such as "pull request #12 from alice/shop". Null for a whole repository or project. */
  fork: string | null
  /** The folder in which something is to start. */
  folder: string
  /** The branch or commit whose files are about to come there. Programs that run in the folder would take them up. */
  start?: string | undefined
  /** True if git's hooks would run these files at once, also where nothing else does. */
  runsHooks?: boolean
  /** New MCP servers, if the question is about these. The project's other files are trusted already. */
  servers?: readonly string[]
}
export interface UntrustedFiles extends TrustQuestion, GitFolders {
  /** The checkout's own folder. */
  root: string
  /** Writes down the person's yes. */
  accept: () => void
}
/** True if the person trusts the files, false if they refuse, and null if nothing would run them. */
export type TrustInFiles = boolean | null
type AskPerson = (question: TrustQuestion) => Promise<TrustInFiles>
/** Returns the folder of the project to which a folder belongs. */
type FindProject = (folder: string) => string | undefined
// For a process that can't ask the person. It starts nothing there, and files that it only checks out wait until something else
// starts.
let askPerson: AskPerson = ({ runsHooks, start }) =>
  Promise.resolve(start === undefined || runsHooks ? false : null)
let findProject: FindProject = () => undefined
/** Sets how this process asks the person, and how it finds the project of a folder. */
export function askAboutFilesBy(ask: AskPerson, find: FindProject = () => undefined): void {
  askPerson = ask
  findProject = find
}

/** Tells if the person has answered for the files of a project outside of any repository. */
function isTrustedProject(folder: string): boolean {
  const project = resolveLinks(findProject(folder) ?? '')
  if (!existsSync(project) || existsSync(recordOf(project))) return true
  // An empty folder has no files of others, and later ones are made here.
  const isEmpty = !readdirSync(project).length
  if (isEmpty) noteTrust(recordOf(project), project)
  return isEmpty
}
/** Tells if the person has said yes to the repository or project of a folder. */
export function isAnsweredFor(folder: string): boolean {
  const checkout = existsSync(folder) ? findCheckout(resolveLinks(folder)) : null
  if (!checkout) return isTrustedProject(folder)
  const { gitDir } = checkout
  return (
    isTrustedCheckout(checkout) && !existsSync(recordOf(followFile(gitDir, 'commondir') ?? gitDir, CLONED))
  )
}

/**
 * Finds out whose files a folder has, if the person hasn't allowed yet that they run. A yes to the repository is for what came from
 * where the person works, and not for pull requests and forks. `start` is the branch or commit that is about to be checked out there.
 */
export async function findUntrusted(
  folder: string,
  { start, isLook }: { start?: string | undefined; isLook?: boolean } = {},
): Promise<UntrustedFiles | null> {
  await whenAnswering(folder)
  const checkout = existsSync(folder) ? findCheckout(resolveLinks(folder)) : null
  const { gitDir, link } = checkout ?? { gitDir: folder, link: join(folder, '.git') }
  const commonDir = followFile(gitDir, 'commondir') ?? gitDir
  const found = { gitDir, commonDir, folder, root: dirname(link), start }
  if (!isAnsweredFor(folder)) return { ...found, fork: null, accept: () => trustRepository(folder) }
  // Without a repository, nothing tells whose the files are. The person's yes is for all of them.
  if (!checkout || isLost(checkout)) return null
  const own = recordOf(commonDir, OWN_COMMITS)
  const stranger = await findStranger(found, own, { start, isLook })
  if (stranger) {
    const { commit } = stranger
    const fork = stranger.fork ?? `the commit ${commit.slice(0, 8)}`
    const record = recordOf(commonDir, fork)
    const accept = () => {
      noteTrust(record, fork)
      noteOwn(own, { [fork]: commit })
      noteServers(folder)
    }
    return existsSync(record) ? null : { ...found, fork, accept }
  }
  // The outer repository's files name the repository and the commit of each submodule.
  const outer = findOuter(checkout)
  const around = outer && (await findUntrusted(dirname(outer.link)))
  return around && { ...around, ...found }
}

/** Questions that wait for an answer. What else is to start there waits for the same one. */
const asked = new Map<string, Promise<TrustInFiles>>()

function askOnce(key: unknown[], question: TrustQuestion): Promise<TrustInFiles> {
  const name = JSON.stringify(key)
  const answer = asked.get(name) ?? askPerson(question).finally(() => asked.delete(name))
  asked.set(name, answer)
  return answer
}
/** Asks if an agent may start MCP servers that a trusted project's files have brought. */
export const askAboutServers = async (folder: string, servers: readonly string[]): Promise<boolean> =>
  (await askOnce([folder, servers], { fork: null, folder, servers })) === true

/**
 * Asks first about the repository, and then about a stranger's commits in it. Looks again after each yes, because another program may
 * have checked out somebody else's files while the question was open.
 */
export async function askAboutFiles(
  folder: string,
  start?: string,
  runsHooks = false,
): Promise<TrustInFiles> {
  const found = await findUntrusted(folder, { start })
  if (!found) return true
  const { accept, commonDir, fork, root } = found
  // A yes to a repository is for all of its folders.
  const question = { fork, folder: fork === null ? root : folder, start, runsHooks }
  const isTrusted = await askOnce([commonDir, fork, start, runsHooks], question)
  if (!isTrusted) return isTrusted
  accept()
  return await askAboutFiles(folder, start, runsHooks)
}
/**
 * Call this before anything starts in a folder that could run its files: a terminal, a script, an agent, a hook. It waits for the
 * person's yes, once for each repository and each stranger's branch or pull request, and throws if they refuse. `start` is the branch or
 * commit whose files are about to come there, and `runsHooks` tells if git's hooks would run them.
 */
export async function requireTrustedFiles(
  folder: string,
  start?: string,
  runsHooks?: boolean,
): Promise<void> {
  if ((await askAboutFiles(folder, start, runsHooks)) !== false) return
  const fork = (await findUntrusted(folder, { start }))?.fork ?? `the files in ${basename(folder)}`
  const what = start === undefined ? 'started' : 'changed'
  throw new KnownError(`Nothing was ${what}, because you don't trust ${fork}.`, 'stopped')
}
