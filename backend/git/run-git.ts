import { AsyncLocalStorage } from 'node:async_hooks'
import { type ChildProcess, type ExecFileException, execFile, spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { type KnownError, UNTRUSTED } from '@shared/errors.ts'
import { personEnvironment } from '@system/person-environment.ts'
import { ownTree, signalStarted, signalTree, whenRead } from '@system/process-trees.ts'
import { whenAnswering } from '../answering-folders.ts'
import { environmentForGit } from '../environment.ts'
import { ownTurn } from '../own-turn.ts'
import { requireGit } from './ask-git.ts'
import { findHead, findRepositoryFolder } from './branch-of-folder.ts'
import { createFewAtOnce } from './few-at-once.ts'
import { explain, GitError } from './git-error.ts'
import { withLookFilters } from './look-filters.ts'
import { findCommand, withTrustedPrograms } from './project-programs.ts'
import { remoteStop } from './remote-stops.ts'
import { findWorktreeLoss, isTrusted, isTrustedGitDir } from './trust.ts'
import { noteMade } from './whose-commits.ts'

const MAX_OUTPUT = 256 * 1024 * 1024

/** Commands that write files. Killing one midway leaves old and new files mixed, so they get more time. */
const CHANGES_FILES =
  /^(add|apply|checkout|read-tree|reset|restore|stash|switch|update-index|worktree) (?!list)/
const usualTimeout = (args: readonly string[]) =>
  CHANGES_FILES.test(args.slice(0, 2).join(' ')) ? 30 * 60_000 : 60_000

export interface GitOptions {
  timeoutMs?: number
  maxOutput?: number
  input?: string | Buffer
  env?: Record<string, string>
  /** Exit codes besides 0 that count as success. */
  goodCodes?: readonly number[]
  signal?: AbortSignal
}

/**
 * Variables that make git use another repository. They are set when Orvo itself was started by a git hook, and have to be
 * removed.
 */
const ELSEWHERE = ['GIT_DIR', 'GIT_WORK_TREE', 'GIT_INDEX_FILE', 'GIT_PREFIX', 'GIT_COMMON_DIR']
/** Names the terminal in which Orvo was started. GnuPG would ask for a passphrase there, where nobody looks. */
const STARTED_IN = 'GPG_TTY'

function gitEnvironment(extra: Record<string, string> = {}, ofFolder?: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const env: NodeJS.ProcessEnv = {
    ...personEnvironment(),
    ...ofFolder,
    GIT_TERMINAL_PROMPT: '0',
    GIT_EDITOR: 'true',
    GIT_OPTIONAL_LOCKS: '0',
    // Git's messages are read, so they have to be English. Older versions of macOS lack the plain language.
    LC_ALL: process.platform === 'darwin' ? 'en_US.UTF-8' : 'C.UTF-8',
    LANGUAGE: '',
    ...extra,
  }
  for (const name of [...ELSEWHERE, STARTED_IN]) if (!(name in extra)) delete env[name]
  return env
}

/**
 * Keeps git from making up an author from the names of the account and the computer, as it does on macOS when its settings name
 * nobody. With this setting, git would also refuse people whose address is only in a variable, so they don't get it.
 */
const neverMadeUp = ({ EMAIL, GIT_AUTHOR_EMAIL }: NodeJS.ProcessEnv) =>
  EMAIL || GIT_AUTHOR_EMAIL ? [] : ['-c', 'user.useConfigOnly=true']

const OWN_SETTINGS = [
  // Git's autostash removes changed files a while after reading them, and loses what an agent writes in between. Without it, git
  // refuses the merge only if it would change the same files.
  '-c',
  'merge.autoStash=false',
  // Git's older way to rebase doesn't record what it merged. An abort couldn't tell then what was written since, and would lose it.
  '-c',
  'rebase.backend=merge',
  // A folder in a cloned repository may look like a bare repository, with a configuration of its own. Without this setting, even
  // `git status` in there would run the programs that it names.
  '-c',
  'safe.bareRepository=explicit',
  // A fetched branch may call any nested repository its submodule, also one that was unpacked there. Git would run in it when it
  // fetches, switches branches or compares commits.
  '-c',
  'fetch.recurseSubmodules=false',
  // Messages are complete when git gets them, so they contain no comments. By default, git would take a line such as "#12 Dearer
  // pears" for a comment and leave it out.
  '-c',
  'commit.cleanup=whitespace',
  '-c',
  'commit.status=false',
  // Messages are written and read in UTF-8, whatever older editors of the person or the team need.
  '-c',
  'i18n.commitEncoding=UTF-8',
  '-c',
  'i18n.logOutputEncoding=UTF-8',
  '-c',
  'submodule.recurse=false',
  '-c',
  'diff.submodule=short',
  // Git for Windows limits paths to 260 characters by default, and the path of a worktree's folder takes up a third of that.
  ...(process.platform === 'win32' ? ['-c', 'core.longpaths=true'] : []),
]

/** Commands that may wait hours for a remote. They can be killed at any time, because that leaves nothing half done. */
const WAITS_FOR_REMOTE = /^(clone|fetch|ls-remote|push)$/
const waiting = new Set<() => void>()
/** Environment variables, such as logins, that are passed only to git commands that call a remote. */
export const remoteEnvironment = new AsyncLocalStorage<Record<string, string>>()
export function endRemoteCalls(): void {
  for (const end of waiting) end()
}
process.once('exit', endRemoteCalls)

/**
 * Commands that run the person's hooks, or the program that signs. A hook may run tests for minutes, or never end. Without a
 * terminal of their own, these programs would ask for passphrases in the one from which Orvo was started.
 */
const RUNS_HOOKS = /^(am|cherry-pick|clone|commit|merge|pull|push|rebase|revert|switch|tag)$/
/**
 * Commands that also run in the background, without a person's request. They are kept from running hooks, which may have come
 * with the repository.
 */
const RUNS_UNASKED = /^(fetch|update-ref)$/
const WITHOUT_HOOKS = ['-c', 'core.hooksPath=/dev/null']
const LOOK_MS = 200
/**
 * Matches git's message if it has failed while it wrote files. With any other message, it has refused before it wrote the first.
 */
export const WAS_WRITING =
  /^(fatal|error|warning): (unable to (create|read|write|unlink) |cannot create directory |.+ smudge filter .+ failed$)/m
/**
 * Tells if git is writing files right now. Killing it would leave old and new files mixed. The sign is the index's lock, except
 * for `commit --only`, which holds the lock while its hooks run.
 */
const isChangingFiles = (cwd: string, args: readonly string[]) =>
  !args.includes('--only') && existsSync(join(dirname(findHead(cwd).file), 'index.lock'))

type Ended = (error: ExecFileException | null, stdout: Buffer, stderr: Buffer) => void
/**
 * Works like `execFile`, but also ends the programs that git has started, such as ssh or a hook. Of commands that change files, a
 * stop or a timeout ends only the hooks, and git then cleans up after itself.
 */
function execWithOthers(
  cwd: string,
  args: readonly string[],
  {
    env,
    isRemote,
    signal,
    timeout,
  }: { env: NodeJS.ProcessEnv; isRemote: boolean; signal?: AbortSignal; timeout: number },
  ended: Ended,
): ChildProcess {
  const child = spawn('git', args, { ...ownTree(), env })
  const [stdout, stderr]: [Buffer[], Buffer[]] = [[], []]
  let why: Partial<ExecFileException> = {}
  let isOver = false
  // Output after the end is ignored, because a background process of a hook may keep writing for days.
  child.stdout.on('data', (part: Buffer) => isOver || stdout.push(part))
  child.stderr.on('data', (part: Buffer) => isOver || stderr.push(part))
  async function end(reason: typeof why): Promise<void> {
    why = reason
    if (isRemote) return signalTree(child, 'SIGTERM')
    const told = new Map<number, number>()
    while (!isOver) {
      if (!isChangingFiles(cwd, args)) signalStarted(child, 'git', told)
      await wait(LOOK_MS)
    }
  }
  const stop = () => void end({ name: 'AbortError' })
  const timer = setTimeout(() => void end({ killed: true }), timeout)
  signal?.addEventListener('abort', stop)
  if (signal?.aborted) stop()
  const finish = (error: ExecFileException | null) => {
    if (isOver) return
    isOver = true
    clearTimeout(timer)
    signal?.removeEventListener('abort', stop)
    ended(error, Buffer.concat(stdout), Buffer.concat(stderr))
  }
  child.once('error', finish)
  void whenRead(child).then(code =>
    finish(code === 0 ? null : Object.assign(new Error(`Git ended with ${code}.`), { code }, why)),
  )
  return child
}

const fewAtOnce = createFewAtOnce()

async function startGit(
  cwd: string,
  args: readonly string[],
  { timeoutMs = usualTimeout(args), maxOutput = MAX_OUTPUT, input, env, goodCodes = [], signal }: GitOptions,
  settings: readonly string[] = [],
  ofFolder?: NodeJS.ProcessEnv,
): Promise<Buffer> {
  await requireGit()
  const [command = ''] = findCommand(args)
  const isRemote = WAITS_FOR_REMOTE.test(command)
  const runsHooks = RUNS_HOOKS.test(command) || args.includes('-S')
  const stop = signal ?? (isRemote || runsHooks ? remoteStop.getStore() : undefined)
  const given = isRemote ? { ...remoteEnvironment.getStore(), ...env } : env
  const run = () =>
    new Promise<Buffer>((done, reject) => {
      // Passes the folder with `-C` and not as `cwd`, because starting a process in a folder on a lost network disk would block
      // this one.
      const own = RUNS_UNASKED.test(command) ? [...OWN_SETTINGS, ...WITHOUT_HOOKS] : OWN_SETTINGS
      const environment = gitEnvironment(given, ofFolder)
      const all = ['-C', cwd, ...own, ...neverMadeUp(environment), ...settings, ...args]
      const options = { env: environment, isRemote, timeout: timeoutMs, signal: stop }
      const ended: Ended = (error, stdout, stderr) => {
        // `git switch` reports success all the same when it couldn't write or delete a file.
        const isPart = command === 'switch' && WAS_WRITING.test(stderr.toString())
        const fault = error ?? (isPart ? (new Error() as ExecFileException) : null)
        if (!fault || goodCodes.includes(fault.code as number)) done(stdout)
        else {
          const output = `${stderr.toString()}\n${stdout.subarray(0, 20_000).toString()}`
          reject(explain(fault, output, cwd, command))
        }
      }
      const child =
        runsHooks || isRemote
          ? execWithOthers(cwd, all, options, ended)
          : execFile(
              'git',
              all,
              { ...options, maxBuffer: maxOutput, encoding: 'buffer', windowsHide: true },
              ended,
            )
      if (isRemote) {
        const end = () => signalTree(child, 'SIGTERM')
        waiting.add(end)
        child.once('exit', () => waiting.delete(end))
      }
      // Ignores write errors, because git may exit without reading its input.
      child.stdin?.on('error', () => {})
      child.stdin?.end(input ?? '')
    })
  return isRemote ? run() : fewAtOnce(() => ownTurn().then(run))
}

/** Refuses to run git in a repository that came from elsewhere, until the person trusts it. */
export async function requireTrust(cwd: string, gitDir?: string): Promise<void> {
  await whenAnswering(cwd)
  if (gitDir ? isTrustedGitDir(gitDir) : isTrusted(cwd)) return
  throw new GitError(findWorktreeLoss(cwd) ?? UNTRUSTED, 'untrusted')
}

/** Commands that create a repository. They don't read the settings of one around the folder. */
const CREATES_REPOSITORY = /^(clone|init)$/

/** Commands that return a commit which no branch has yet. */
const MAKES_COMMITS = /^(commit-tree|stash create) /

/** Runs git without a shell, without prompts and with English messages, and returns its output. */
export async function runGitBytes(
  cwd: string,
  args: readonly string[],
  options: GitOptions = {},
): Promise<Buffer> {
  if (CREATES_REPOSITORY.test(args[0]!)) return await startGit(cwd, args, options)
  await requireTrust(cwd, options.env?.GIT_DIR)
  const [command = ''] = findCommand(args)
  const run = withTrustedPrograms(cwd, args, async settings => {
    // Hooks need the folder's tools, and its `.envrc` may name the author of commits, or the key for a remote. `settings` is only
    // filled where the person doesn't trust the files yet. There, the folder's environment can't be asked, because that runs
    // start-up files.
    const takesFolder = !settings.length && (RUNS_HOOKS.test(command) || WAITS_FOR_REMOTE.test(command))
    const ofFolder = takesFolder ? await environmentForGit(cwd) : undefined
    return await withLookFilters(cwd, args, options.env, storage =>
      startGit(cwd, args, options, [...settings, ...storage], ofFolder),
    )
  })
  const output = await run.catch((error: KnownError) => {
    // Callers read git's output in each error, also where the person didn't let git start.
    throw error instanceof GitError ? error : new GitError(error.message, error.reason)
  })
  if (MAKES_COMMITS.test(args.join(' ')))
    noteMade({ commonDir: findRepositoryFolder(cwd) }, output.toString().trim())
  return output
}

export async function runGit(cwd: string, args: readonly string[], options?: GitOptions): Promise<string> {
  return (await runGitBytes(cwd, args, options)).toString()
}
