import { isAbsolute } from 'node:path'
import { z } from 'zod'

/** How an agent of the public list is started. The newest version of a package or archive is never taken, only this one. */
export type Way =
  | { kind: 'npx' | 'uvx'; package: string; args: string[]; env: Record<string, string> }
  | {
      kind: 'archive'
      address: string
      sha256: string | null
      /** Path of the agent's program within the archive. */
      program: string
      args: string[]
      env: Record<string, string>
    }
export interface ListedAgent {
  id: string
  name: string
  version: string
  description: string
  authors: string[]
  iconAddress: string | null
  iconSvg: string | null
  /** Empty if the agent can't run on this system. */
  ways: Way[]
}

const SYSTEMS: Partial<Record<NodeJS.Platform, string>> = {
  darwin: 'darwin',
  linux: 'linux',
  win32: 'windows',
}
const PROCESSORS: Partial<Record<NodeJS.Architecture, string>> = { arm64: 'aarch64', x64: 'x86_64' }
const SYSTEM = `${SYSTEMS[process.platform]}-${PROCESSORS[process.arch]}`

/** Matches a package of the registry, with or without its version. Addresses and options of `npx` and `uvx` don't match. */
const PACKAGE = /^((?:@[\w~][\w.~-]*\/)?[\w~][\w.~-]*(?:\[[\w,-]+\])?)(?:(?:@|==)(\d[\w.+-]*|latest))?$/
const start = {
  args: z.array(z.string()).default([]),
  env: z.record(z.string(), z.string()).default({}),
}
/** More agents than the public list has. An endless list would make pages slow. */
const MAX_AGENTS = 500
/**
 * Returns the variables of an entry that only turn an agent's own updates on or off. Any other could make Node.js, npx or the
 * system load foreign code, and nobody can know all names that do.
 */
export const updateSwitches = (env: Readonly<Record<string, string>>): Record<string, string> =>
  Object.fromEntries(
    Object.entries(env).filter(
      ([name, value]) => /^[A-Z\d_]*AUTO_?UPDATE[A-Z\d_]*$/.test(name) && /^(0|1|true|false)$/.test(value),
    ),
  )

const packaged = z.object({ package: z.string().regex(PACKAGE), ...start })
const archived = z.object({
  archive: z.string(),
  sha256: z
    .string()
    .regex(/^[a-f\d]{64}$/i)
    .nullish(),
  cmd: z
    .string()
    .min(1)
    .refine(path => !isAbsolute(path) && !path.includes(':') && !path.split(/[/\\]/).includes('..')),
  ...start,
})
/** Ids and versions become names of folders, so they begin with a letter or digit and contain no separators. */
const name = z.string().regex(/^[a-z\d][\w.+-]{0,63}$/i)
const entry = z.object({
  id: name,
  name: z.string().trim().min(1).max(100),
  version: name,
  description: z.string().max(2000).catch(''),
  authors: z.array(z.string().max(200)).catch([]),
  icon: z.string().nullish().catch(null),
  distribution: z.object({
    npx: z.unknown().optional(),
    uvx: z.unknown().optional(),
    binary: z.record(z.string(), z.unknown()).optional().catch(undefined),
  }),
})

/**
 * Reads the public list of agents. Entries and ways to start them that make no sense are left out. Files may only come from where
 * the list itself is, or by a connection that can't be changed on the way.
 */
export function readList(text: string, listAddress: string): ListedAgent[] {
  const { agents } = z.object({ agents: z.array(z.unknown()) }).parse(JSON.parse(text))
  const home = new URL(listAddress)
  const addressOf = (given: string): string | null => {
    if (!URL.canParse(given, home)) return null
    const address = new URL(given, home)
    return address.protocol === 'https:' || address.origin === home.origin ? address.href : null
  }
  const found = new Map<string, ListedAgent>()
  for (const given of agents.slice(0, MAX_AGENTS)) {
    const parsed = entry.safeParse(given)
    if (!parsed.success) continue
    const { authors, distribution, icon, ...agent } = parsed.data
    const { binary, ...packages } = distribution
    const ways = (['npx', 'uvx'] as const).flatMap((kind): Way[] => {
      const own = packaged.safeParse(packages[kind]).data
      if (!own) return []
      const [, target, version] = PACKAGE.exec(own.package)!
      const exact = !version || version === 'latest' ? agent.version : version
      return [{ ...own, kind, package: `${target}@${exact}` }]
    })
    const own = archived.safeParse(binary?.[SYSTEM]).data
    const address = own && addressOf(own.archive)
    if (own && address) {
      const { args, cmd: program, env, sha256 = null } = own
      ways.push({ kind: 'archive', address, sha256, program, args, env })
    }
    // An agent that only other systems can run is listed, and says so.
    const isForOthers = !packages.npx && !packages.uvx && !!binary && !Object.hasOwn(binary, SYSTEM)
    if (!ways.length && !isForOthers) continue
    found.set(agent.id, {
      ...agent,
      // Some authors are given with their mail address.
      authors: authors.map(author => author.replace(/\s*<.*>$/, '')),
      iconAddress: icon ? addressOf(icon) : null,
      iconSvg: null,
      ways,
    })
  }
  return [...found.values()]
}
