import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import { askGit, type GitFolders } from './ask-git.ts'
import { readText } from './branch-of-folder.ts'
import { isSameAddress, parseRemoteUrl } from './remote-address.ts'

/** Key in git's settings of a branch. It tells from which pull request of a fork Orvo has made the branch. */
export const FORK_NOTE = 'orvorequest'

/** All branches that came from a fork, with words that tell whose they are. */
type Forks = ReadonlyMap<string, string>

function findForks(output: string): Forks {
  const settings = new Map<string, string>()
  for (const entry of output.split('\0')) {
    const end = entry.indexOf('\n')
    if (end > 0) settings.set(entry.slice(0, end), entry.slice(end + 1))
  }
  const remotes = [...settings].filter(([key]) => key.startsWith('remote.'))
  const forks = new Map<string, string>()
  for (const key of settings.keys()) {
    const branch = /^branch\.(.+)\.\w+$/s.exec(key)?.[1]
    if (!branch || forks.has(branch)) continue
    const valueOf = (name: string) => settings.get(`branch.${branch}.${name}`) ?? ''
    const [merge, note, remote] = [valueOf('merge'), valueOf(FORK_NOTE), valueOf('remote')]
    const request = /^refs\/(?!heads\/)\D+(\d+)\//.exec(merge)?.[1]
    // A remote with a name was added by the person. Programs that check out a pull request write the fork's address instead.
    const isName = !/[/:\\]/.test(remote) || settings.has(`remote.${remote}.url`)
    const isKnown = isName || remotes.some(([, url]) => isSameAddress(url, remote))
    const from = isKnown ? '' : ` from ${parseRemoteUrl(remote)?.path ?? remote}`
    const told = request ? `pull request #${request}${from}` : from && `the branch ${branch}${from}`
    if (note || told) forks.set(branch, note || told)
  }
  return forks
}

const known = new Map<string, { seen: string; forks: Promise<Forks> }>()
/** Asks git again only when the file with its settings has changed, because each git command needs the answer. */
async function listForks(folders: GitFolders): Promise<Forks> {
  const file = join(folders.commonDir, 'config')
  const found = await stat(file, { bigint: true }).catch(() => null)
  if (!found) return new Map()
  const seen = [found.ino, found.size, found.mtimeNs, found.ctimeNs].join()
  const before = known.get(file)
  if (before?.seen === seen) return await before.forks
  const wanted = String.raw`^(branch\..*\.(remote|merge|${FORK_NOTE})|remote\..*\.url)$`
  const forks = askGit(folders, 'config', '--file', file, '-z', '--get-regexp', wanted).then(
    findForks,
    (error: { code?: unknown }) => {
      // Git's code for no such setting.
      if (error.code === 1) return findForks('')
      known.delete(file)
      throw error
    },
  )
  known.set(file, { seen, forks })
  return await forks
}

/** The branch on which a checkout works, also during a rebase, which takes HEAD off it. Null if there is none. */
async function readBranch(folders: GitFolders): Promise<string | null> {
  const { gitDir } = folders
  const rebased = ['rebase-merge', 'rebase-apply'].map(name => readText(join(gitDir, name, 'head-name')))
  const head = rebased.find(Boolean) ?? readText(join(gitDir, 'HEAD')).replace(/^ref: /, '')
  const branch = /^refs\/heads\/(.+)/.exec(head)?.[1]
  // With git's newer way to store branches, the file HEAD names this one.
  if (branch !== '.invalid') return branch ?? null
  const asked = await askGit(folders, 'symbolic-ref', '--quiet', 'HEAD').catch(() => '')
  return asked.trim().replace('refs/heads/', '') || null
}

/**
 * Finds the fork's branch with which a commit shares commits that no other branch has. Once they were merged, they are the
 * repository's own.
 */
async function findForkOfCommit(folders: GitFolders, commit: string, forks: Forks): Promise<string | null> {
  for (const [branch, fork] of forks) {
    const common = await askGit(folders, 'merge-base', commit, `refs/heads/${branch}`).catch(() => '')
    if (!common) continue
    const places = ['refs/heads', 'refs/remotes', 'refs/tags']
    const having = await askGit(
      folders,
      'for-each-ref',
      `--contains=${common.trim()}`,
      '--format=%(refname)',
      ...places,
    )
    const isFork = (ref: string) => forks.has(ref.replace('refs/heads/', ''))
    if (having.split('\n').filter(Boolean).every(isFork)) return fork
  }
  return null
}

/**
 * Finds the pull request from which a commit came if no branch has it. The person can open a pull request's commit and check it out
 * without its branch.
 */
async function findRequestOfCommit(folders: GitFolders, commit: string): Promise<string | null> {
  const others = ['--not', '--branches', '--remotes', '--tags']
  const loose = (await askGit(folders, 'rev-list', '--topo-order', commit, ...others).catch(() => '')).trim()
  if (!loose) return null
  // The person may have made commits upon it.
  const first = loose.split('\n').at(-1)!
  const wanted = ['--count=1', `--contains=${first}`, '--format=%(refname:lstrip=3)', 'refs/orvo/pull']
  const number = (await askGit(folders, 'for-each-ref', ...wanted)).trim()
  return number ? `pull request #${number}` : null
}

/**
 * Tells whose files a checkout has, or would have at `start` (a branch or a commit): words such as "pull request #12 from
 * alice/shop", or null if they are the repository's own. Git's settings tell it, whichever program has made the branch.
 */
export async function findFork(folders: GitFolders, start = 'HEAD'): Promise<string | null> {
  const forks = await listForks(folders)
  const branch = start === 'HEAD' ? await readBranch(folders) : start.replace(/^refs\/heads\//, '')
  if (branch && forks.has(branch)) return forks.get(branch)!
  if (start === 'HEAD' && branch) return null
  return (await findForkOfCommit(folders, start, forks)) ?? (await findRequestOfCommit(folders, start))
}

/** Writes down that a branch began at a fork's commit. Nothing else would tell it from the repository's own. */
export async function noteFork(folders: GitFolders, branch: string, fork: string): Promise<void> {
  await askGit(folders, 'config', `branch.${branch}.${FORK_NOTE}`, fork)
}
