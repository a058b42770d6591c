import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { mkdir, stat, writeFile } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import { KnownError } from '@shared/errors.ts'
import { dataFolder } from '../data-folder.ts'
import { readPlainFile } from '../read-plain-file.ts'
import { isHarmless, type Setting } from './harmless-settings.ts'
import type { AskGit, Repository } from './locate-repository.ts'

/** Cache of git's answers. An entry is valid as long as `state`, such as the text of a file, is the same. */
const known = new Map<string, { state: string; found: Promise<unknown> }>()
function readOnce<T>(name: string, state: string, read: () => Promise<T>): Promise<T> {
  const before = known.get(name)
  if (before?.state === state) return before.found as Promise<T>
  const found = read()
  known.set(name, { state, found })
  found.catch(() => known.delete(name))
  return found
}

/** States of the files and folders on which a judgement depends, by path. */
type States = Map<string, string>
async function readState(path: string): Promise<string> {
  const found = await stat(path).catch(() => null)
  if (!found) return ''
  const { birthtimeMs, ctimeMs, ino, mtimeMs, size } = found
  return (found.isDirectory() ? [ino, birthtimeMs] : [ino, size, mtimeMs, ctimeMs]).join()
}
async function isUnchanged(states: States): Promise<boolean> {
  const same = [...states].map(async ([path, state]) => (await readState(path)) === state)
  return (await Promise.all(same)).every(Boolean)
}

/** Reads a file, or returns null if it is missing. Any other failure is an error, because the file may do harm. */
async function readIfThere(file: string, states: States): Promise<Buffer | null> {
  // The state is read before the file, so that a change in between is noticed the next time.
  states.set(file, await readState(file))
  return await readPlainFile(file, Infinity).catch((error: NodeJS.ErrnoException) => {
    if (!/^ENO(ENT|TDIR)$/.test(error.code ?? '')) throw error
    return null
  })
}
/** Reads a file in which git keeps the path of a folder. */
const readPath = async (file: string, states: States) =>
  String((await readIfThere(file, states)) ?? '').replace(/[\r\n]+$/, '')

/**
 * Finds the repository in a folder without running git there, because its settings may be harmful. Returns whatever git might take
 * for a repository, even if it is damaged.
 */
async function locateNested(root: string, states: States): Promise<Repository | null> {
  const link = join(root, '.git')
  states.set(link, await readState(link))
  const found = await stat(link).catch(() => null)
  if (!found) return null
  const gitDir = found.isDirectory()
    ? link
    : resolve(root, (await readPath(link, states)).replace(/^gitdir: /, ''))
  return { root, gitDir, commonDir: resolve(gitDir, await readPath(join(gitDir, 'commondir'), states)) }
}

/** Reads those settings of a file that need trust. */
async function readSettings(cwd: string, file: string, ask: AskGit, states: States): Promise<Setting[]> {
  const text = String((await readIfThere(file, states)) ?? '')
  if (!text) return []
  const list = async () => {
    const listed = await ask(cwd, ['config', '--file', file, '--includes', '--list', '-z'])
    const settings = listed.split('\0').flatMap((entry): Setting[] => {
      const [key = '', ...value] = entry.split('\n')
      return key ? [[key, value.join('\n')]] : []
    })
    return settings.filter(setting => !isHarmless(setting))
  }
  const hasOthers = /\[include/i.test(text)
  // Included files may change while this one doesn't, so they are read each time.
  if (hasOthers) states.set(file, 'includes others')
  const settings = await (hasOthers ? list() : readOnce(file, text, list))
  // A submodule names the folder of its files. That has to lead back to it, or git could write to any other folder.
  const [, files] = settings.findLast(([key]) => key === 'core.worktree') ?? []
  if (files === undefined) return settings
  const folder = dirname(file)
  const root = resolve(folder, files)
  states.set(root, await readState(root))
  // Git refuses to work if that folder is missing.
  const isOwn = !existsSync(root) || (await locateNested(root, states))?.gitDir === folder
  return isOwn ? settings.filter(([key]) => key !== 'core.worktree') : settings
}

/**
 * Byte patterns in git's index file: the mode of a nested repository, and the marks of an index that doesn't list all files: its
 * other half is in a second file, or it has whole folders as one entry.
 */
const NESTED = ['\0\0\xe0\0', 'link\0', 'sdir\0']

/** Finds the nested repositories of the index. Git runs in them as well, for example for the status. */
async function findNested({ root, gitDir }: Repository, ask: AskGit, states: States): Promise<Repository[]> {
  const file = join(gitDir, 'index')
  const index = await readIfThere(file, states)
  if (!NESTED.some(mark => index?.includes(mark, 0, 'latin1'))) return []
  const paths = await readOnce(file, states.get(file)!, async () => {
    const listed = (await ask(root, ['ls-files', '--stage', '-z'])).split('\0')
    return new Set(listed.flatMap(entry => /^160000 [^\t]*\t(.*)$/s.exec(entry)?.[1] ?? []))
  })
  const found = await Promise.all([...paths].map(path => locateNested(join(root, path), states)))
  return found.filter(nested => nested !== null)
}

/**
 * Returns the file whose existence records that the person trusts a repository's setting, or all of its settings. Another
 * repository at the same path isn't trusted.
 */
async function trustFile(commonDir: string, setting?: Setting): Promise<string> {
  const name = createHash('sha256')
    .update(JSON.stringify([commonDir, await readState(commonDir), setting]))
    .digest('hex')
  return join(dataFolder(), 'trusted-repositories', name)
}
const isTrusted = async (commonDir: string, setting?: Setting): Promise<boolean> =>
  existsSync(await trustFile(commonDir, setting))
async function trust(commonDir: string, setting?: Setting): Promise<void> {
  const file = await trustFile(commonDir, setting)
  await mkdir(dirname(file), { recursive: true, mode: 0o700 })
  await writeFile(file, commonDir)
}
/** Trusts a repository that Orvo created, because its settings come from the person's own tools. */
export const trustOwnRepository = ({ commonDir }: Repository): Promise<void> =>
  // Failing to record the trust, for example on a full disk, is no error. The repository works all the same, and the person is
  // asked later.
  trust(commonDir).catch(() => {})

interface Untrusted {
  commonDir: string
  settings: Setting[]
}

async function readUntrusted(repository: Repository, ask: AskGit, states: States): Promise<Setting[]> {
  const { root, gitDir, commonDir } = repository
  states.set(commonDir, await readState(commonDir))
  if (await isTrusted(commonDir)) return []
  const files = [join(commonDir, 'config'), join(gitDir, 'config.worktree')]
  const settings = (await Promise.all(files.map(file => readSettings(root, file, ask, states)))).flat()
  const trusted = await Promise.all(settings.map(setting => isTrusted(commonDir, setting)))
  return settings.filter((_, at) => !trusted[at])
}
async function search(repository: Repository, ask: AskGit, states: States): Promise<Untrusted[]> {
  const settings = await readUntrusted(repository, ask, states)
  // Git isn't asked for nested repositories before this one is trusted.
  if (settings.length) return [{ commonDir: repository.commonDir, settings }]
  const nested = await findNested(repository, ask, states)
  const others = nested.filter(({ gitDir }) => !states.has(join(gitDir, 'index')))
  return (await Promise.all(others.map(one => search(one, ask, states)))).flat()
}

/** Repositories without untrusted settings, by folder. Git runs very often, and they are judged again only after a change. */
const harmless = new Map<string, States>()
async function findUntrusted(repository: Repository, ask: AskGit): Promise<Untrusted[]> {
  const place = JSON.stringify(repository)
  const before = harmless.get(place)
  if (before && (await isUnchanged(before))) return []
  const states: States = new Map()
  const untrusted = await search(repository, ask, states)
  if (untrusted.length) harmless.delete(place)
  else harmless.set(place, states)
  return untrusted
}

const describe = ([key, value]: Setting) => `${key} = ${value}`

/** Lists the settings because of which git isn't run in a repository, as text to review. */
export async function listUntrustedSettings(repository: Repository, ask: AskGit): Promise<string[]> {
  return (await findUntrusted(repository, ask)).flatMap(({ settings }) => settings.map(describe))
}

/** Trusts the settings in `read`, which the person has seen, but none written since. */
export async function trustSettings(
  repository: Repository,
  read: readonly string[],
  ask: AskGit,
): Promise<void> {
  for (const { commonDir, settings } of await findUntrusted(repository, ask))
    for (const setting of settings) if (read.includes(describe(setting))) await trust(commonDir, setting)
}

/**
 * Refuses to continue a rebase that runs commands between its commits, unless Orvo created the repository. An unpacked folder may
 * have brought the half-done rebase with it.
 */
export async function requireKnownSteps({ gitDir, commonDir }: Repository): Promise<void> {
  const steps = await readIfThere(join(gitDir, 'rebase-merge', 'git-rebase-todo'), new Map())
  const command = /^[ \t]*(?:x|exec)[ \t]+(.*)$/m.exec(String(steps ?? ''))?.[1]
  if (command && !(await isTrusted(commonDir)))
    throw new KnownError(
      `This rebase runs commands, such as “${command}”. If you trust them, continue it in a terminal: git rebase --continue`,
      'needsTerminal',
    )
}
