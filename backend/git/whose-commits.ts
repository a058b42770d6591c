import { existsSync, mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { moveSync } from '@system/files.ts'
import { askGit, askGitAbout, type GitFolders } from './ask-git.ts'
import { readText } from './branch-of-folder.ts'
import { isSameAddress, parseRemoteUrl } from './remote-address.ts'

/** Key in git's settings of a branch. Its value names the pull request of a fork from which Orvo has made the branch. */
export const FORK_NOTE = 'orvorequest'

type Settings = ReadonlyMap<string, readonly string[]>
const PULL_REF = /^refs\/(?!heads\/)\D+(\d+)(?:\/|$)/

const listRemotes = (settings: Settings) =>
  [...settings.keys()].flatMap(key => /^remote\.(.+)\.url$/s.exec(key)?.[1] ?? [])
/**
 * Names the remotes where the person works: the one from which the repository was cloned, which its main branch follows, the original
 * of their own fork, and the one to which they push. What comes from any other remote is somebody else's.
 */
function listOwnRemotes(settings: Settings): string[] {
  const remotes = listRemotes(settings)
  const usual = new Set([...(settings.get('remote.pushdefault') ?? []), 'origin', 'upstream'])
  const own = remotes.filter(name => usual.has(name))
  // `git clone` writes its remote first, whatever the person calls it.
  return own.length ? own : remotes.slice(0, 1)
}

interface Fetched {
  remote: string
  /** The ref at the remote, and the one that is written here. Both may end with an asterisk. */
  source: string
  target: string
}
const listFetched = (settings: Settings): Fetched[] =>
  listRemotes(settings).flatMap(remote =>
    (settings.get(`remote.${remote}.fetch`) ?? []).flatMap(refs => {
      const [, source, target] = /^\+?([^:^]+):(.+)$/.exec(refs) ?? []
      return source && target ? [{ remote, source, target }] : []
    }),
  )
/** Returns options for `git rev-list` that name all branches of the person's own remotes. */
function nameOwnRefs(settings: Settings): string[] {
  const own = listOwnRemotes(settings)
  const fetched = listFetched(settings)
  const isBranch = ({ source }: Fetched) => source.startsWith('refs/heads/')
  // Many people fetch pull requests as if they were branches (`refs/remotes/origin/pr/12`), and anybody can open one.
  const others = fetched.filter(refs => !isBranch(refs)).map(({ target }) => `--exclude=${target}`)
  return fetched
    .filter(refs => isBranch(refs) && own.includes(refs.remote))
    .flatMap(({ target }) => [...others, `--glob=${target}`])
}

/** An entry of git's log of a branch or of HEAD. It says how the commit came there. */
interface LogEntry {
  name: string
  commit: string
  how: string
}
/** Reads git's logs of HEAD and of all branches, each from the newest entry on. */
async function readLogs(folders: GitFolders): Promise<LogEntry[]> {
  const log = ['log', '--walk-reflogs', '--format=%gD %H %gs', 'HEAD', '--branches']
  return (await askGit(folders, ...log).catch(() => '')).split('\n').flatMap(line => {
    const [, name, commit, how] = /^(.+)@\{\d+\} (\w+) (.*)$/.exec(line) ?? []
    return name && commit ? [{ name, commit, how: how ?? '' }] : []
  })
}
/** Matches what git's log says of a branch that was fetched by hand, such as "fetch origin pull/12/head:fix: storing ref". */
const FETCHED = /^(?:fetch|pull) (?:.* )?(\S+) \+?([^\s:]+):(?:refs\/heads\/)?([^\s:]+): /
/** Completes a name that was given to `git fetch`. Names with a number between two slashes are those of pull requests. */
const toRef = (name: string) =>
  name.startsWith('refs/') ? name : `refs/${/^[\w-]+\/\d+\/\w+$/.test(name) ? '' : 'heads/'}${name}`

/** Tells from where a ref came: words such as "pull request #12 from alice/shop". Null if nothing says that it is a stranger's. */
function describeRef(settings: Settings, logs: readonly LogEntry[], ref: string): string | null {
  const describe = (remote: string, source: string) => {
    const url = settings.get(`remote.${remote}.url`)?.at(-1) ?? remote
    const isOwn = listOwnRemotes(settings)
      .flatMap(own => settings.get(`remote.${own}.url`) ?? [])
      .some(own => isSameAddress(own, url))
    const from = isOwn ? '' : ` from ${parseRemoteUrl(url)?.path ?? url}`
    const [, request] = PULL_REF.exec(source) ?? []
    const name = source.replace(/^refs\/heads\//, '')
    return request ? `pull request #${request}${from}` : from && `the branch ${name}${from}`
  }
  const [, branch] = /^refs\/heads\/(.+)$/s.exec(ref) ?? []
  if (branch) {
    const valueOf = (key: string) => settings.get(`branch.${branch}.${key}`)?.at(-1) ?? ''
    const remote = valueOf('remote')
    const told = valueOf(FORK_NOTE) || (remote && remote !== '.' && describe(remote, valueOf('merge') || ref))
    if (told) return told
    const fetched = logs.map(({ how }) => FETCHED.exec(how) ?? []).find(([, , , name]) => name === branch)
    return (fetched && describe(fetched[1]!, toRef(fetched[2]!))) || null
  }
  for (const { remote, source, target } of listFetched(settings)) {
    const [start = '', end = ''] = target.split('*')
    if (!ref.startsWith(start) || !ref.endsWith(end)) continue
    const name = ref.slice(start.length, ref.length - end.length)
    const told = describe(remote, source.replace('*', name))
    if (told) return told
  }
  return ref.startsWith('refs/orvo/pull/') ? `pull request #${ref.slice('refs/orvo/pull/'.length)}` : null
}

const seenIn = (file: string) => {
  const found = statSync(file, { bigint: true, throwIfNoEntry: false })
  return found && [found.ino, found.size, found.mtimeNs, found.ctimeNs].join()
}
const known = new Map<string, { seen: string | undefined; settings: Promise<Settings> }>()
/** Reads git's settings, and again only after their file has changed. */
function readSettings(folders: GitFolders): Promise<Settings> {
  const file = join(folders.commonDir, 'config')
  const seen = seenIn(file)
  const before = known.get(file)
  if (before && before.seen === seen) return before.settings
  const wanted = String.raw`^(branch\..*\.(remote|merge|${FORK_NOTE})|remote\.(pushdefault|.*\.(url|fetch)))$`
  const settings = askGit(folders, 'config', '-z', '--get-regexp', wanted).then(
    output => {
      const found = new Map<string, string[]>()
      for (const entry of output.split('\0').filter(Boolean)) {
        const [key = '', value = ''] = entry.split(/\n(.*)/s)
        found.set(key, [...(found.get(key) ?? []), value])
      }
      return found
    },
    (error: { code?: unknown }) => {
      // Git's exit code when no setting matches.
      if (error.code === 1) return new Map()
      known.delete(file)
      throw error
    },
  )
  known.set(file, { seen, settings })
  return settings
}

/** Commits that were found to be the repository's own, by the ref that had them. They stay so when their branch is deleted. */
type OwnCommits = Record<string, string>
function readOwn(file: string): OwnCommits | null {
  return existsSync(file) ? (JSON.parse(readFileSync(file, 'utf8')) as OwnCommits) : null
}
export function noteOwn(file: string, found: OwnCommits): void {
  const before = readOwn(file) ?? {}
  if (Object.entries(found).every(([ref, commit]) => before[ref] === commit)) return
  mkdirSync(dirname(file), { recursive: true, mode: 0o700 })
  // Another process may read the file at any time.
  const draft = `${file}.${process.pid}`
  writeFileSync(draft, JSON.stringify({ ...before, ...found }))
  moveSync(draft, file)
}
/** With the yes to a repository, the person also trusts the branches and tags that it has by then, but not those of pull requests. */
async function noteFirst(folders: GitFolders, file: string, settings: Settings): Promise<OwnCommits> {
  const list = async (...wanted: string[]) =>
    (await askGit(folders, 'for-each-ref', '--format=%(refname) %(objectname)', ...wanted).catch(() => ''))
      .split('\n')
      .filter(Boolean)
      .map(line => line.split(' ') as [string, string])
  const refs = [...(await list('refs/heads')), ...(await list('--no-merged=HEAD', 'refs/tags'))]
  const logs = await readLogs(folders)
  const own = Object.fromEntries(refs.filter(([ref]) => !describeRef(settings, logs, ref)))
  noteOwn(file, own)
  return own
}

/**
 * Commits of which this process knows that they are the repository's own. Among them are those that it has just made for itself, such as
 * stashes: no log of git tells where they come from.
 */
const ownHere = new Set<string>()
const keyOf = ({ commonDir }: Pick<GitFolders, 'commonDir'>, commit: string) => `${commit} ${commonDir}`
export function noteMade(folders: Pick<GitFolders, 'commonDir'>, commit: string): void {
  ownHere.add(keyOf(folders, commit))
}

/** Matches what git's logs say about a commit that was made here, and not only checked out, fetched or merged. */
const MADE_HERE =
  /^(?:(?:commit|cherry-pick|revert|am)(?=[ :])(?!.*: fast-forward$)|(?:rebase|pull)\b.*? \((?:pick|reword|edit|squash|fixup|merge|continue)\): |.*: Merge made\b)/

/** Commits of somebody else, from a pull request, a fork or any other remote. */
export interface Stranger {
  /** Tells whose they are, such as "pull request #12 from alice/shop". Null if no ref has them. */
  fork: string | null
  commit: string
}
interface Place {
  commit: string
  /** The branch on which a checkout works, also during a rebase, which takes HEAD off it. Null for a commit that isn't checked out. */
  ref: string | null
}
/** Finds out whose the files of a commit are. */
async function judge(folders: GitFolders, file: string, { commit, ref }: Place): Promise<Stranger | null> {
  const isOwn = (sha: string) => ownHere.has(keyOf(folders, sha))
  if (!commit || isOwn(commit)) return null
  const settings = await readSettings(folders)
  const own = readOwn(file) ?? (await noteFirst(folders, file, settings))
  const findOthers = async (commits: string[]) => {
    const input = [...commits, ...Object.values(own).map(one => `^${one}`)].join('\n')
    const options = ['--ignore-missing', '--stdin', '--not', ...nameOwnRefs(settings)]
    return (await askGitAbout(folders, input, 'rev-list', ...options)).split('\n').filter(Boolean)
  }
  let others = await findOthers([commit])
  const logs = others.length ? await readLogs(folders) : []
  if (others.length) {
    const madeHere = new Set(logs.flatMap(entry => (MADE_HERE.test(entry.how) ? [entry.commit] : [])))
    // A rebase makes somebody's commits anew. The branch's log still has those with which it began.
    const branches = ref
      ? [ref]
      : logs.flatMap(({ name, commit: sha }, at) =>
          sha === commit && logs[at - 1]?.name !== name ? [`refs/heads/${name}`] : [],
        )
    const begun = logs.flatMap(({ name, commit: sha }) =>
      branches.includes(`refs/heads/${name}`) && !madeHere.has(sha) ? [sha] : [],
    )
    if (begun.length) others = await findOthers([commit, ...begun])
    others = others.filter(sha => !madeHere.has(sha) && !isOwn(sha))
  }
  if (!others.length) {
    noteMade(folders, commit)
    if (ref) noteOwn(file, { [ref]: commit })
    return null
  }
  const having = ['for-each-ref', `--contains=${others[0]}`, '--format=%(refname)']
  const refs = [...(ref ? [ref] : []), ...(await askGit(folders, ...having)).split('\n').filter(Boolean)]
  const told = refs.map(one => describeRef(settings, logs, one)).find(Boolean)
  const [branch] = refs.flatMap(one => /^refs\/heads\/(.+)$/s.exec(one)?.[1] ?? [])
  return { commit, fork: told ?? (branch ? `the branch ${branch}` : null) }
}

const SHA = /^[0-9a-f]{40,64}$/
const packed = new Map<string, { seen: string; place: Place }>()
/** Reads git's own files if they tell where a checkout is, because each git command needs to know it. */
async function readPlace(folders: GitFolders): Promise<Place> {
  const { commonDir, gitDir } = folders
  const read = (...path: string[]) => readText(join(...path)).trim()
  const head = ['rebase-merge', 'rebase-apply']
    .map(name => read(gitDir, name, 'head-name'))
    .find(name => name.startsWith('refs/'))
  const named = head ?? read(gitDir, 'HEAD').replace(/^ref: /, '')
  if (SHA.test(named)) return { commit: named, ref: 'HEAD' }
  const commit = read(commonDir, named)
  if (SHA.test(commit)) return { commit, ref: named }
  // The branch is packed, or git stores branches in its newer way.
  const files = ['packed-refs', join('reftable', 'tables.list')].map(name => seenIn(join(commonDir, name)))
  const seen = JSON.stringify([named, files])
  const before = packed.get(gitDir)
  if (before?.seen === seen) return before.place
  const ask = async (...args: string[]) => (await askGit(folders, ...args).catch(() => '')).trim()
  const ref = head ?? ((await ask('symbolic-ref', '--quiet', 'HEAD')) || 'HEAD')
  const place = { commit: await ask('rev-parse', '--verify', '--quiet', `${ref}^{commit}`), ref }
  packed.set(gitDir, { seen, place })
  return place
}

const judging = new Map<string, Promise<Stranger | null>>()
/** Judges a commit only once for all git commands that need to know it at the same time. */
function judgeOnce(folders: GitFolders, file: string, place: Place): Promise<Stranger | null> {
  const key = JSON.stringify([folders.gitDir, place])
  const judged = judging.get(key) ?? judge(folders, file, place).finally(() => judging.delete(key))
  judging.set(key, judged)
  return judged
}

/** The last stranger of each checkout. */
const strangers = new Map<string, Place & { stranger: Stranger }>()
/**
 * Tells whose files a checkout has, or those of the commit `start`. Null if they are the repository's own: they came from where the
 * person works, or were made here. `file` keeps what was found. `isLook` tells that an earlier answer is enough, though a stranger's
 * files become the repository's own once they are merged.
 */
export async function findStranger(
  folders: GitFolders,
  file: string,
  { start, isLook = false }: { start?: string | undefined; isLook?: boolean | undefined } = {},
): Promise<Stranger | null> {
  if (start) return await judgeOnce(folders, file, { commit: start, ref: null })
  const place = await readPlace(folders)
  const before = strangers.get(folders.gitDir)
  if (isLook && before?.commit === place.commit && before.ref === place.ref) return before.stranger
  const stranger = await judgeOnce(folders, file, place)
  if (stranger) strangers.set(folders.gitDir, { ...place, stranger })
  return stranger
}

/** Finds the commits that a git command's arguments name. */
export async function listNamedCommits(folders: GitFolders, args: readonly string[]): Promise<string[]> {
  const names = args.map(arg => arg.replace(/^--[\w-]+=/, '')).filter(name => /^[^-\n][^\n]*$/.test(name))
  if (!names.length) return []
  const input = names.map(name => `${name}^{commit}`).join('\n')
  const output = await askGitAbout(folders, input, 'cat-file', '--batch-check=%(objectname)')
  return [...new Set(output.split('\n').filter(line => SHA.test(line)))]
}
