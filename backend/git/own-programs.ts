import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { access, mkdir, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { dataFolder } from '../data-folder.ts'
import { readPlainFile } from '../read-plain-file.ts'
import { type AskGit, locateRepository, type Repository } from './locate-repository.ts'

export type Setting = readonly [key: string, value: string]

/** Command that replaces an untrusted merge driver. It does what git's default driver does, which can't be named in a setting. */
const TEXT_MERGE = 'git merge-file -q --marker-size=%L %A %O %B'
const YES_OR_NO = /^(true|false|yes|no|on|off|\d*)$/i
const LFS = /^git-lfs (clean|smudge|filter-process)( --skip)?( -- %f)?$/
/** Value of `credential.helper` that names an installed program, and no command of the repository's own. */
const INSTALLED = /^[\w-]*$/

/**
 * Settings by which git starts a program, each with the settings that disable it. `$&` stands for the setting's own key. A value
 * that matches `harmless` starts no program of the repository. Hooks aren't listed, because `runGit` runs them only with commands
 * that a person gives, such as a commit.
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
  // Git uses the first value of these settings, so a later one can't override them. The protocol or remote is disabled instead.
  [/^core\.gitproxy$/, { 'protocol.git.allow': 'never' }],
  [/^(remote\..*)\.(uploadpack|receivepack|vcs)$/, { '$1.vcs': 'settings-not-trusted' }],
  [/^protocol\.(ext\.)?allow$/, { 'protocol.ext.allow': 'never' }, /^never$/],
]

interface OwnPrograms {
  commonDir: string
  /** The repository's own settings that start programs. */
  named: Setting[]
  /** Settings that disable these programs. */
  off: Setting[]
  /** Nested repositories. Git runs in them as well, for example for the status. */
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
    // The disabling settings override the person's own configuration too, so its programs are set again.
    for (const { isOwn, key, value } of found) if (!isOwn) off.push([key, value])
  }
  return { named, off }
}

/**
 * Byte patterns in git's index file: the mode of a nested repository, and the mark of a split index, whose other half isn't read
 * here.
 */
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

/** Cache of data from repositories. An entry is valid as long as `state`, such as the time of the file, is the same. */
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
    // If the configuration includes other files, it is read each time, because those may change while the configuration itself
    // doesn't.
    /\[include/i.test(config) ? list() : readOnce(gitDir, config, list),
    stats
      ? readOnce(index, [stats.size, stats.mtimeMs, stats.ctimeMs].join(), () => findInner(repository, ask))
      : [],
  ])
  return { commonDir, ...programs, inner }
}

/**
 * Returns the file whose existence records that the person trusts a repository's settings: only the given ones, or all of them
 * when `settings` is empty.
 */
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
/** Trusts a repository that Orvo created, because its settings come from the person's own tools. */
export const trustOwnRepository = ({ commonDir }: Repository): Promise<void> =>
  // Failing to record the trust, for example on a full disk, is no error. The repository works all the same, and the person is
  // asked later.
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

/** Returns git settings that disable all untrusted programs of a repository. They are passed to each git command. */
export async function switchOffPrograms(repository: Repository, ask: AskGit): Promise<Setting[]> {
  return (await findUntrusted(repository, ask)).flatMap(({ off }) => off)
}

const describe = ({ named }: OwnPrograms) => named.map(([key, value]) => `${key} = ${value}`)

/** Lists the settings that are disabled because the person hasn't trusted them, as text to review. */
export async function listUntrustedPrograms(repository: Repository, ask: AskGit): Promise<string[]> {
  return (await findUntrusted(repository, ask)).flatMap(describe)
}

/** Trusts the settings in `read`, which the person has seen, but none written since. */
export async function trustPrograms(
  repository: Repository,
  read: readonly string[],
  ask: AskGit,
): Promise<void> {
  for (const untrusted of await findUntrusted(repository, ask))
    if (describe(untrusted).every(line => read.includes(line)))
      await trust(untrusted.commonDir, untrusted.named)
}
