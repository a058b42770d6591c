import {
  FORGE_KINDS,
  type ForgeKind,
  type ForgeRef,
  findForgeAt,
  forgeDefaultHost,
  isSameForge,
  pathAtForge,
} from '@shared/forge-refs.ts'
import type { ForgeRepo } from '@shared/pull-requests/forge-accounts.ts'
import type { PullRequestName } from '@shared/pull-requests/pull-request-id.ts'
import { isPublicHost, parseRemoteUrl, type RemoteAddress } from '../git/remote-address.ts'
import { pullClient } from './git/pull-client.ts'
import { cloneAddress, githubAddress } from './forges/http.ts'

/** Guesses the kind of a self-hosted forge by its name, such as gitlab.company.com. */
function guessForge(host: string): ForgeKind | null {
  const labels = host.split('.')
  return (
    FORGE_KINDS.find(kind => labels.some(label => label === kind || label.startsWith(`${kind}-`))) ?? null
  )
}

/**
 * Finds the forge to which a remote's address belongs. `sshHost` is the computer to which SSH connects for it. The address itself
 * may have a name that only the person's settings know, or the computer one that the forge doesn't have, as behind a proxy. So an
 * account or a public forge decides first, and a guess by the name last.
 */
export function findOrigin(
  address: RemoteAddress,
  known: readonly ForgeRef[],
  sshHost: string | null = null,
): ForgeRef | null {
  const { host, path, isWeb } = address
  const stand = githubAddress()
  if (stand && new URL(stand).host === host) return { forge: 'github', instance: 'github.com' }
  const account =
    (isWeb && findForgeAt(`${host}/${path}`, known)?.origin) ||
    known.find(({ instance }) => instance === host) ||
    known.find(({ instance }) => instance.replace(/(:\d+)?(\/.*)?$/, '') === host)
  if (account) return { forge: account.forge, instance: account.instance }
  const kind = FORGE_KINDS.find(forge => forgeDefaultHost(forge) === host)
  if (kind) return { forge: kind, instance: host }
  const real = sshHost && parseRemoteUrl(`${sshHost}:${path}`)?.host
  const guessed = guessForge(host)
  return (
    (real && real !== host && findOrigin({ ...address, host: real }, known)) ||
    (guessed && { forge: guessed, instance: host })
  )
}

/** Tells if a repository's name can become a part of the forge's addresses without leading elsewhere. */
export const isPlainName = (repoFullName: string): boolean =>
  repoFullName
    .split('/')
    .every(segment => /^[\p{L}\p{M}\p{N}_.~ -]+$/u.test(segment) && !/^\.+$/.test(segment))

/** Returns the name of the repository at an address of the forge's host. Null if another program is there, or no repository. */
function repoPath({ forge, instance }: ForgeRef, address: RemoteAddress): string | null {
  // Uses the host as the forge's account has it, because the remote may name the same one without its port.
  const [host] = instance.split('/')
  const path = address.isWeb ? pathAtForge({ instance }, `${host}/${address.path}`) : address.path
  if (!path || !isPlainName(path)) return null
  const segments = path.split('/')
  if (forge === 'azure-devops') {
    // The path is "org/project/_git/repo", or over SSH "v3/org/project/repo".
    const parts = segments[0] === 'v3' ? segments.slice(1) : segments.filter(part => part !== '_git')
    // If the project has the same name as the repository, it is left out of the path.
    if (parts.length === 2) parts.push(parts[1]!)
    return parts.length === 3 ? parts.join('/') : null
  }
  return segments.length === 2 || (forge === 'gitlab' && segments.length > 2) ? path : null
}

export interface ProjectRepo extends ForgeRepo {
  root: string
  remote: string
  url: string
  branch: string | null
  /** All remotes at this forge. The one for pull requests comes first. */
  remotes: {
    name: string
    url: string
    repoFullName: string
    /** The repository to which git pushes for this remote. */
    pushRepoFullName: string
  }[]
}

/**
 * Names of remotes in the order in which they are used for pull requests. Those of a fork go to the original repository, whose
 * remote is usually called "upstream".
 */
const ORDER = ['upstream', 'origin']
const rank = (name: string) => (ORDER.indexOf(name) + ORDER.length + 1) % (ORDER.length + 1)

export class ProjectRepos {
  /** Reads that are in progress, by folder. A page asks for several parts of a pull request at once, and git needs to run only once. */
  private readonly reads = new Map<string, Promise<ProjectRepo[]>>()

  constructor(private readonly origins: () => Promise<ForgeRef[]>) {}

  /** Finds the repository to which a folder's pull requests go. Null if none of its remotes is at a known forge. */
  async find(cwd: string): Promise<ProjectRepo | null> {
    return (await this.list(cwd))[0] ?? null
  }
  /** Finds the repository of a pull request among those of a folder's remotes. */
  async findNamed(
    cwd: string,
    { repoFullName, ...forge }: Omit<PullRequestName, 'number'>,
  ): Promise<ProjectRepo | null> {
    const isWanted = (repo: ProjectRepo) =>
      isSameForge(repo, forge) && repo.repoFullName.toLowerCase() === repoFullName.toLowerCase()
    return (await this.list(cwd)).find(isWanted) ?? null
  }
  /** Lists the repositories of a folder's remotes, the one for pull requests first. */
  private list(cwd: string): Promise<ProjectRepo[]> {
    const running = this.reads.get(cwd)
    if (running) return running
    const repos = this.read(cwd).finally(() => this.reads.delete(cwd))
    this.reads.set(cwd, repos)
    return repos
  }

  private async read(cwd: string): Promise<ProjectRepo[]> {
    const read = await pullClient.run('readForgeRemotes', { cwd })
    if (!read) return []
    // The person's accounts are only needed to recognise self-hosted forges.
    const hosts = read.remotes.flatMap(({ url }) => parseRemoteUrl(url)?.host ?? [])
    const isFamous = hosts.every(host => isPublicHost(host))
    const origins = isFamous ? [] : await this.origins()
    const originOf = (url: string) => {
      const address = parseRemoteUrl(url)
      return address && findOrigin(address, origins, read.sshHosts[url])
    }
    const places = read.remotes.flatMap(({ name, url, pushUrl }) => {
      const address = parseRemoteUrl(url)
      const origin = originOf(url)
      const repoFullName = origin && repoPath(origin, address!)
      if (!repoFullName) return []
      // Many people forbid pushes to the original with an address that doesn't exist, such as "no_push".
      const pushed = parseRemoteUrl(pushUrl)
      const pushOrigin = pushed && originOf(pushUrl)
      const isHere = !!pushOrigin && isSameForge(pushOrigin, origin)
      const pushRepoFullName = (isHere && repoPath(origin, pushed)) || repoFullName
      return [{ name, url, origin, repoFullName, pushRepoFullName }]
    })
    const { root, branch } = read
    const sorted = places.toSorted((a, b) => rank(a.name) - rank(b.name))
    return sorted.map(place => {
      const { origin, name, url, repoFullName } = place
      const others = places.filter(other => other !== place && other.origin.instance === origin.instance)
      const remotes = [place, ...others].map(one => ({
        name: one.name,
        url: one.url,
        repoFullName: one.repoFullName,
        pushRepoFullName: one.pushRepoFullName,
      }))
      return { ...origin, repoFullName, root, remote: name, url, branch, remotes }
    })
  }
}

/**
 * Finds the repository to which git pushes for a remote, which is given by its name or address. Null if it isn't at the project's
 * forge.
 */
export function findRepoOfRemote({ url, remotes, ...origin }: ProjectRepo, remote: string): string | null {
  const known = remotes.find(({ name }) => name === remote)
  if (known) return known.pushRepoFullName
  const address = parseRemoteUrl(remote)
  const isHere = address?.host === parseRemoteUrl(url)?.host || address?.host === origin.instance
  return address && isHere ? repoPath(origin, address) : null
}

/** Returns the address of another repository at the same forge, in the same form as this one's. */
export function siblingUrl(repo: ProjectRepo, sibling: string): string {
  const { forge, url, repoFullName } = repo
  if (forge !== 'azure-devops') return url.replace(repoFullName, () => sibling)
  const toPath = (name: string) => {
    const parts = name.split('/').map(encodeURIComponent)
    if (url.includes('/_git/')) parts.splice(-1, 0, '_git')
    return parts.join('/')
  }
  const known = toPath(repoFullName)
  return url.includes(known) ? url.replace(known, () => toPath(sibling)) : cloneAddress(repo, sibling)
}
