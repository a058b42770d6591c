import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { access, mkdir, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { dataFolder } from '../data-folder.ts'
import { readPlainFile } from '../read-plain-file.ts'
import { type AskGit, locateRepository, type Repository } from './locate-repository.ts'

export type Setting = readonly [key: string, value: string]

/** Git's default merge driver has no name, so this command stands in for it. */
const TEXT_MERGE = 'git merge-file -q --marker-size=%L %A %O %B'
const YES_OR_NO = /^(true|false|yes|no|on|off|\d*)$/i
const LFS = /^git-lfs (clean|smudge|filter-process)( --skip)?( -- %f)?$/
/** Name of a credential helper that git looks for among the installed programs. */
const INSTALLED = /^[\w-]*$/

/**
 * Settings by which git starts a program, each with the settings that disable it; `$&` is the setting's own key. Values that
 * match `harmless` start no program of the repository. Hooks aren't listed, because `runGit` runs them only with commands that a
 * person gives, such as a commit.
 */
const PROGRAMS: readonly [setting: RegExp, off: Record<string, string>, harmless?: RegExp][] = [
  [/^core\.fsmonitor$/, { '$&': 'false' }, YES_OR_NO],
  [/^hook\..*\.command$/, { '$&': 'true' }],
  [/^core\.sshcommand$/, { '$&': 'ssh' }],
  [/^core\.askpass$/, { '$&': '' }],
  [/^core\.pager$/, { '$&': 'cat' }],
  [/^(core|sequence)\.editor$/, { '$&': 'true' }],
  [/^core\.alternaterefscommand$/, { '$&': 'true' }],
  [/^gc\.recentobjectshook$/, { 'maintenance.auto': 'false' }],
  [/^(filter\..*)\.(clean|smudge|process)$/, { '$&': '', '$1.required': 'false' }, LFS],
  [/^lfs\.(extension\..*\.(clean|smudge)|customtransfer\..*\.path)$/, { '$&': 'false' }],
  [/^diff\.(.*\.command|external)$/, { '$&': 'true' }],
  [/^diff\..*\.textconv$/, { '$&': 'cat' }],
  [/^merge\..*\.driver$/, { '$&': TEXT_MERGE }],
  [/^credential\.(.*\.)?helper$/, { 'credential.helper': '' }, INSTALLED],
  [/^gpg\.(.*\.)?(program|defaultkeycommand)$/, { '$&': 'false' }],
  // Git uses the first value of these, so they can't be overridden. The protocol or remote is disabled instead.
  [/^core\.gitproxy$/, { 'protocol.git.allow': 'never' }],
  [/^(remote\..*)\.(uploadpack|receivepack|vcs)$/, { '$1.vcs': 'settings-not-trusted' }],
  [/^protocol\.(ext\.)?allow$/, { 'protocol.ext.allow': 'never' }, /^never$/],
]

interface OwnPrograms {
  commonDir: string
  /** Settings of the repository itself that start programs. */
  named: Setting[]
  /** Settings that disable them. */
  off: Setting[]
  /** Nested repositories, in which git runs as well. */
  inner: Repository[]
}

function findPrograms(listed: string): Pick<OwnPrograms, 'named' | 'off'> {
  const fields = listed.split('\0')
  const settings = Array.from({ length: Math.floor(fields.length / 2) }, (_, at) => {
    const [scope, setting] = fields.slice(2 * at) as [string, string]
    const [key = '', ...value] = setting.split('\n')
    return { isOwn: scope === 'local' || scope === 'worktree', key, value: value.join('\n') }
  })
  const named: Setting[] = []
  const off: Setting[] = []
  for (const [setting, without, harmless] of PROGRAMS) {
    const found = settings.filter(({ key }) => setting.test(key))
    const own = found.filter(({ isOwn, value }) => isOwn && !harmless?.test(value))
    if (!own.length) continue
    for (const { key, value } of own) {
      named.push([key, value])
      for (const [name, instead] of Object.entries(without)) off.push([key.replace(setting, name), instead])
    }
    // Overriding also hid the person's own programs, so they are set again.
    for (const { isOwn, key, value } of found) if (!isOwn) off.push([key, value])
  }
  return { named, off }
}

/** The mode of a nested repository in git's index, and the mark of a split index, whose other half isn't read here. */
const [REPOSITORY, SECOND_INDEX] = [Buffer.from([0, 0, 0xe0, 0]), Buffer.from('link\0')]

async function findInner({ root, gitDir }: Repository, ask: AskGit): Promise<Repository[]> {
  const index = await readPlainFile(join(gitDir, 'index'), Infinity).catch(() => null)
  if (!index?.includes(REPOSITORY) && !index?.includes(SECOND_INDEX)) return []
  const listed = await ask(root, ['-c', 'core.fsmonitor=false', 'ls-files', '--stage', '-z'])
  const paths = listed.split('\0').flatMap(entry => /^160000 [^\t]*\t(.*)$/s.exec(entry)?.[1] ?? [])
  const folders = [...new Set(paths)].map(path => join(root, path))
  const found = folders.filter(folder => existsSync(join(folder, '.git')))
  const inner = await Promise.all(found.map(folder => locateRepository(folder, ask).catch(() => null)))
  return inner.filter(repository => repository !== null)
}

/** Results read from a repository, valid while `state` is the same. */
const known = new Map<string, { state: string; found: Promise<unknown> }>()
function readOnce<T>(name: string, state: string, read: () => Promise<T>): Promise<T> {
  const before = known.get(name)
  if (before?.state === state) return before.found as Promise<T>
  const found = read()
  known.set(name, { state, found })
  found.catch(() => known.delete(name))
  return found
}

async function readPrograms(repository: Repository, ask: AskGit): Promise<OwnPrograms> {
  const { root, gitDir, commonDir } = repository
  const configs = [join(commonDir, 'config'), join(gitDir, 'config.worktree')]
  const index = join(gitDir, 'index')
  const [texts, stats] = await Promise.all([
    Promise.all(configs.map(file => readPlainFile(file, Infinity).catch(() => null))),
    stat(index).catch(() => null),
  ])
  const config = texts.join('\0')
  const list = async () => findPrograms(await ask(root, ['config', '--list', '--show-scope', '-z']))
  const [programs, inner] = await Promise.all([
    // Included files may change while the configuration itself doesn't.
    /\[include/i.test(config) ? list() : readOnce(gitDir, config, list),
    stats
      ? readOnce(index, [stats.size, stats.mtimeMs, stats.ctimeMs].join(), () => findInner(repository, ask))
      : [],
  ])
  return { commonDir, ...programs, inner }
}

/** The file whose existence records the person's trust: in these settings, or in all of a repository's without `settings`. */
const trustFile = (commonDir: string, settings: readonly Setting[] = []): string => {
  const name = createHash('sha256')
    .update(JSON.stringify([commonDir, settings]))
    .digest('hex')
  return join(dataFolder(), 'trusted-repositories', name)
}
const exists = (path: string) =>
  access(path).then(
    () => true,
    () => false,
  )
async function trust(commonDir: string, settings?: readonly Setting[]): Promise<void> {
  const file = trustFile(commonDir, settings)
  await mkdir(join(file, '..'), { recursive: true, mode: 0o700 })
  await writeFile(file, commonDir)
}
/** Trusts a repository that Orvo created: its settings come from the person's own tools. */
export const trustOwnRepository = ({ commonDir }: Repository): Promise<void> =>
  // On a full disk the repository works all the same, and the person is asked later.
  trust(commonDir).catch(() => {})

async function findUntrusted(
  repository: Repository,
  ask: AskGit,
  seen = new Set<string>(),
): Promise<OwnPrograms[]> {
  if (seen.has(repository.gitDir)) return []
  seen.add(repository.gitDir)
  const own = await readPrograms(repository, ask)
  const { commonDir, named, inner } = own
  const files = named.length ? [trustFile(commonDir), trustFile(commonDir, named)] : []
  const isTrusted = !files.length || (await Promise.all(files.map(exists))).includes(true)
  const within = await Promise.all(inner.map(one => findUntrusted(one, ask, seen)))
  return [...(isTrusted ? [] : [own]), ...within.flat()]
}

/** Settings that disable all untrusted programs of a repository, passed to each git command. */
export async function switchOffPrograms(repository: Repository, ask: AskGit): Promise<Setting[]> {
  return (await findUntrusted(repository, ask)).flatMap(({ off }) => off)
}

const describe = ({ named }: OwnPrograms) => named.map(([key, value]) => `${key} = ${value}`)

/** The disabled settings as text, for the person to review. */
export async function listUntrustedPrograms(repository: Repository, ask: AskGit): Promise<string[]> {
  return (await findUntrusted(repository, ask)).flatMap(describe)
}

/** Trusts the settings that the person has read, but none written since. */
export async function trustPrograms(
  repository: Repository,
  read: readonly string[],
  ask: AskGit,
): Promise<void> {
  for (const untrusted of await findUntrusted(repository, ask))
    if (describe(untrusted).every(line => read.includes(line)))
      await trust(untrusted.commonDir, untrusted.named)
}
