import { execFile } from 'node:child_process'
import { decodePath, isLocalRepository } from '@shared/clone-url.ts'
import { FORGE_KINDS, forgeDefaultHost } from '@shared/forge-refs.ts'
import { personEnvironment } from '@system/person-environment.ts'

/** Hosts that only answer git, each with the host of the forge's website. */
const ALIASES: Record<string, string> = {
  'ssh.github.com': 'github.com',
  'altssh.gitlab.com': 'gitlab.com',
  'altssh.bitbucket.org': 'bitbucket.org',
  'ssh.dev.azure.com': 'dev.azure.com',
  'vs-ssh.visualstudio.com': 'dev.azure.com',
  'www.github.com': 'github.com',
}

export interface RemoteAddress {
  host: string
  /** Path of the repository, without ".git". */
  path: string
  /** False for SSH, whose addresses have neither the port nor the path of the forge's website. */
  isWeb: boolean
}
/** Reads a remote's address in any of git's forms: `https://host/path.git`, `ssh://git@host:port/path` or `git@host:path`. */
export function parseRemoteUrl(url: string): RemoteAddress | null {
  // The letter of a drive would be taken for a host.
  if (isLocalRepository(url)) return null
  const short = /^(?:[^@/\s]+@)?([^:/\s]+):(?!\/\/)(.+)$/.exec(url)
  const parsed = !short && URL.canParse(url) ? new URL(url) : null
  if (!short && (!parsed || !/^(https?|ssh|git|git\+ssh):$/.test(parsed.protocol))) return null
  const isWeb = !!parsed && /^https?:$/.test(parsed.protocol)
  const host = short ? short[1]! : isWeb ? parsed.host : parsed!.hostname
  const path = decodePath(short ? short[2]! : parsed!.pathname)
    .replace(/^\/+|\/+$/g, '')
    .replace(/\.git$/, '')
  const known = ALIASES[host.toLowerCase()] ?? host.toLowerCase()
  // Azure DevOps once gave each organization a host of its own, and these addresses still work.
  const organization = /^([\w-]+)\.visualstudio\.com$/.exec(known)?.[1]
  if (organization && path)
    return {
      host: 'dev.azure.com',
      path: `${organization}/${path.replace(/^DefaultCollection\//, '')}`,
      isWeb,
    }
  return host && path ? { host: known, path, isWeb } : null
}

export const isPublicHost = (host: string): boolean =>
  FORGE_KINDS.some(forge => forgeDefaultHost(forge) === host)

/**
 * Asks SSH to which computer an address leads. Its host may be a name from the person's `~/.ssh/config`, such as "github-work" for
 * an account or a key of its own. Null for other addresses, and if SSH can't tell.
 */
export function findSshHost(url: string): Promise<string | null> {
  const address = parseRemoteUrl(url)
  // SSH takes capital letters in names for others.
  const [, name] = /^(?:[\w+]+:\/\/)?(?:[^@/\s]+@)?([\w.][\w.-]*)[:/]/.exec(url) ?? []
  if (!address || !name || address.isWeb || isPublicHost(address.host)) return Promise.resolve(null)
  return new Promise(done => {
    const options = { env: personEnvironment(), timeout: 10_000 }
    execFile('ssh', ['-G', '--', name], options, (error, stdout) =>
      done(error ? null : (/^hostname (\S+)/m.exec(stdout)?.[1]?.toLowerCase() ?? null)),
    )
  })
}

/** Whether two addresses mean the same repository, also if one is for SSH and the other isn't. */
export function isSameAddress(one: string, other: string): boolean {
  const [a, b] = [parseRemoteUrl(one), parseRemoteUrl(other)]
  if (!a || !b) return one === other
  return a.host === b.host && a.path.toLowerCase() === b.path.toLowerCase()
}
