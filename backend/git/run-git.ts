import { AsyncLocalStorage } from 'node:async_hooks'
import { type ChildProcess, type ExecFileException, execFile, spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { type FailureReason, KnownError, UNTRUSTED } from '@shared/errors.ts'
import { personEnvironment } from '@system/person-environment.ts'
import { ownTree, signalStarted, signalTree, whenRead } from '@system/process-trees.ts'
import { isOnlyOffered } from '@system/programs.ts'
import { quoteWord } from '@system/shells.ts'
import { whenAnswering } from '../answering-folders.ts'
import { findFolderFault } from '../explain-folder.ts'
import { ownTurn } from '../own-turn.ts'
import { findHead } from './branch-of-folder.ts'
import { createFewAtOnce } from './few-at-once.ts'
import { findCommand, withoutForksHooks } from './fork-hooks.ts'
import { withLookFilters } from './look-filters.ts'
import { readRefusal } from './read-refusal.ts'
import { remoteStop } from './remote-stops.ts'
import { findWorktreeLoss, isTrusted, isTrustedGitDir } from './trust.ts'

const MAX_OUTPUT = 256 * 1024 * 1024

export class GitError extends KnownError {
  constructor(
    message: string,
    reason?: FailureReason,
    /** Git's complete output, for callers that need more than the message. */
    readonly output = '',
    /** Whole output of a hook, for the person to read, if the message is only its end. */
    transcript?: string,
  ) {
    super(message, reason, { transcript })
  }
}

/** The same error with another message. */
export const reword = (error: GitError, message: string, reason = error.reason): GitError =>
  new GitError(message, reason, error.output, error.transcript)
/** Adds a sentence to the message of an error. */
export const tellMore = (error: GitError, sentence: string): GitError =>
  reword(error, `${error.message.replace(/\.?$/, '.')} ${sentence}`)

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

function gitEnvironment(extra: Record<string, string> = {}): NodeJS.ProcessEnv {
  const env: NodeJS.ProcessEnv = {
    ...personEnvironment(),
    GIT_TERMINAL_PROMPT: '0',
    GIT_EDITOR: 'true',
    GIT_OPTIONAL_LOCKS: '0',
    LC_ALL: 'C.UTF-8',
    LANGUAGE: '',
    ...extra,
  }
  for (const name of [...ELSEWHERE, STARTED_IN]) if (!(name in extra)) delete env[name]
  return env
}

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

/** Git's exit code for an option that it doesn't know. */
const WRONG_USAGE = 129

/** The error of a hook's refusal. If the hook printed nothing, the message is `otherwise`. */
function refusedError(output: string, otherwise: string, said = output, reason?: FailureReason): GitError {
  const { message, transcript } = readRefusal(said)
  return new GitError(message || otherwise, reason, output, transcript)
}
function explainCommit(output: string): GitError {
  if (/^no changes added to commit/m.test(output))
    return new GitError('Nothing is staged, so nothing was committed.', undefined, output)
  if (/would make\s+it empty/.test(output))
    return new GitError(
      'Nothing would be left of the last commit: what is staged takes back all that it did.',
      'nothingLeft',
      output,
    )
  return refusedError(output, 'A hook refused the commit and gave no reason.', output, 'commitRefused')
}

const REFUSED_PUSH = /^error: failed to push some refs/m
/** Extracts the reason from the output of a refused push, in which the hook or the remote writes it in lines of its own. */
function explainRefusedPush(output: string): GitError {
  const said = output
    // Git names the remote above its list of what was refused.
    .replace(/^To .+\n(?= ! \[)/gm, '')
    .split('\n')
    .map(line => line.replace(/^remote: ?/, '').trimEnd())
    .filter(line => !REFUSED_PUSH.test(line) && !line.startsWith('hint: '))
    .map(line => line.replace(/^ ! \[.*\((.+)\)$/, '$1').replace(/^(fatal|error): /, ''))
  return refusedError(output, 'The push was refused without a reason.', said.join('\n'))
}

export const lockedError = (lock: string, output: string): GitError =>
  new GitError(
    `Another program is changing this repository. If none is, one was stopped at it: delete ${lock} and try again.`,
    undefined,
    output,
  )

const MANY = { changedFiles: 'manyChangedFiles', newFiles: 'manyNewFiles' } as const
/**
 * Returns the error for a change that would overwrite uncommitted files. New files are to be moved away, because a stash without
 * untracked files wouldn't take them along. To commit is no advice for ignored ones, which may hold keys. Their error has no
 * reason, so that the page doesn't offer it either.
 */
export function overwrittenError(
  [first, ...others]: readonly string[],
  kind: keyof typeof MANY | 'ignoredFiles',
  output = '',
): GitError {
  const more = others.length > 2 ? [`${others.length} more files`] : others
  const named = [first, ...more].join(', ').replace(/, ([^,]*)$/, ' and $1')
  const [are, have, them] = others.length ? ["aren't", 'have', 'them'] : ["isn't", 'has', 'it']
  const said = {
    changedFiles: `${named} ${have} uncommitted changes that would be overwritten. Commit or stash ${them} first.`,
    newFiles: `${named} ${are} in git yet and would be overwritten. Move ${them} away or commit ${them} first.`,
    ignoredFiles: `${named} ${are} in git and would be overwritten. Move ${them} away first.`,
  }[kind]
  if (kind === 'ignoredFiles') return new GitError(said)
  return new GitError(said, others.length > 2 ? MANY[kind] : kind, output)
}

function explain(error: ExecFileException, output: string, cwd: string, command: string): GitError {
  if (error.name === 'AbortError') return new GitError('It was stopped.', 'stopped', output)
  const fault = output.includes('fatal: cannot change to ') ? findFolderFault(cwd) : null
  if (fault) return new GitError(fault.message, fault.reason ?? 'noProgram')
  // A missing program also gives EACCES, when a folder in PATH isn't readable.
  if (error.code === 'ENOENT' || error.code === 'EACCES')
    return new GitError('Git was not found. Install it, then try again.', 'noProgram')
  if (error.code === 'ERR_CHILD_PROCESS_STDIO_MAXBUFFER')
    return new GitError('Git has more to say than can be shown.', 'tooMuchOutput')
  if (error.killed) return new GitError('Git took too long and was stopped. Try again.')
  const lock = /Unable to create '(.+\.lock)': File exists/.exec(output)?.[1]
  if (lock) return lockedError(lock, output)
  if (error.code === WRONG_USAGE)
    return new GitError('This needs a newer Git: install version 2.38 or later.', 'tooOld', output)
  const login = /could not read (?:Username|Password) for '([^'\n]+)'/.exec(output)?.[1]
  if (login)
    return new GitError(
      `${login} asks for a login, and Git has none. Connect your account in Settings. For other servers, let Git keep logins in a file (git config --global credential.helper store) and sign in once in a terminal.`,
      'needsTerminal',
      output,
    )
  const locked = /^(\S+): Permission denied \(.*publickey/m.exec(output)?.[1]
  if (locked)
    return new GitError(
      `${locked} didn't take your SSH key. If the key has a passphrase, run ssh-add in a terminal, then try again.`,
      'needsTerminal',
      output,
    )
  const exception = /detected dubious ownership[^]*^\t(git config .+)$/m.exec(output)?.[1]
  if (exception)
    return new GitError(
      `This folder belongs to another user, so Git doesn't read it: its settings could start their programs. If you trust everybody who can write there, run in a terminal: ${exception}`,
      'needsTerminal',
      output,
    )
  const closed = /^error: insufficient permission for adding an object to repository database (.+)$/m.exec(
    output,
  )?.[1]
  if (closed)
    return new GitError(
      `Some folders in ${resolve(cwd, closed)} belong to another user, so Git can't write there. If a container or sudo made them, run in a terminal: sudo chown -R "$USER" ${quoteWord(dirname(resolve(cwd, closed)))}`,
      'needsTerminal',
      output,
    )
  const unreadable = /^error: open\("(.+)"\): Permission denied$/m.exec(output)?.[1]
  if (unreadable)
    return new GitError(
      `Git can't read ${unreadable}. If a container or sudo made it, run in a terminal: sudo chown "$USER" ${quoteWord(resolve(cwd, unreadable))}. If it should stay out of commits, add it to .gitignore.`,
      'needsTerminal',
      output,
    )
  if (/Please tell me who you are|empty ident name/.test(output))
    return new GitError(
      'Git doesn\'t know you yet. Run in a terminal: git config --global user.name "Your Name", then git config --global user.email "you@example.com".',
      'needsTerminal',
      output,
    )
  if (/: needs merge$|: unmerged \(|you have unmerged files|resolve your current index first/im.test(output))
    return new GitError('Resolve the conflicts first.', 'unresolved', output)
  if (/^error: gpg failed to sign|supplied to decrypt private key/m.test(output))
    return new GitError(
      "Git couldn't sign this. If your signing key has a passphrase, unlock it in a terminal, then try again.",
      'signingFailed',
      output,
      readRefusal(output).transcript,
    )
  if (REFUSED_PUSH.test(output)) return explainRefusedPush(output)
  if (command === 'commit') return explainCommit(output)
  if (/^Not committing merge;/m.test(output))
    return refusedError(output, 'A hook refused the merge and gave no reason.', output, 'commitRefused')
  const modules = /not be found on any remote:\n((?: {2}.+\n)+)/.exec(output)?.[1]?.trim()
  if (modules)
    return new GitError(
      `Nothing was pushed, because nobody else could check out the new commits of ${modules.replaceAll(/\n */g, ', ')}. Push there first.`,
      undefined,
      output,
    )
  const lines = output.split('\n')
  // After “external filter … failed”, git says at which file.
  const failed = lines.findIndex(line => /^(fatal|error): (?!external filter )/.test(line))
  const told = failed < 0 ? lines.findIndex(line => line.startsWith('CONFLICT ')) : failed
  const at = told < 0 ? lines.findIndex(line => line.trim()) : told
  if (at < 0) return new GitError(error.message, undefined, output)
  // The indented lines that follow name the files.
  const files = lines.slice(
    at + 1,
    lines.findIndex((line, i) => i > at && !line.startsWith('\t')),
  )
  if (files.length && /would be overwritten by/.test(lines[at]!)) {
    return overwrittenError(
      files.map(file => file.trim()),
      lines[at]!.includes('untracked') ? 'newFiles' : 'changedFiles',
      output,
    )
  }
  // Git only says that it couldn't read from the remote. The cause stands in an earlier line, written by ssh or another
  // transport.
  const cause = /Could not read from remote/.test(lines[at]!) ? lines.slice(0, at).findLast(Boolean) : ''
  const said = [
    lines[at]!.trim()
      .replace(/^(fatal|error|CONFLICT \([^)]*\)): /, '')
      .replace(/^unable to write file .+/, '$&. The disk may be full.'),
    cause?.trim() ?? '',
    files.map(file => file.trim()).join(', '),
  ].filter(Boolean)
  const isHeldUp = /would be overwritten|You have unstaged|contains uncommitted/.test(lines[at]!)
  const reason = lines[at]!.startsWith('CONFLICT ') ? 'conflicts' : isHeldUp ? 'manyChangedFiles' : undefined
  return new GitError(said.join(' ').trim(), reason, output)
}

/** Commands that may wait hours for a remote. They can be killed at any time, because that leaves nothing half done. */
const WAITS_FOR_REMOTE = /^(clone|fetch|ls-remote|push)$/
const waiting = new Set<() => void>()
/** Environment variables, such as logins, that are passed only to git commands that call a remote. */
export const remoteEnvironment = new AsyncLocalStorage<Record<string, string>>()
export function endRemoteCalls(): void {
  for (const end of waiting) end()
}
process.once('exit', endRemoteCalls)

let isKnownToBeThere = process.platform !== 'darwin'
async function requireGit(): Promise<void> {
  if (await isOnlyOffered('git'))
    throw new GitError('Git was not found. Install it, then try again.', 'noProgram')
  isKnownToBeThere = true
}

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
/** Git's messages when it fails while it writes files. Whatever it refuses, it refuses before it writes any. */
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
      if (!isChangingFiles(cwd, args)) await signalStarted(child, 'git', told)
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
): Promise<Buffer> {
  if (!isKnownToBeThere) await requireGit()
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
      const all = ['-C', cwd, ...own, ...settings, ...args]
      const options = { env: gitEnvironment(given), isRemote, timeout: timeoutMs, signal: stop }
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

/** Runs git without a shell, without prompts and with English messages, and returns its output. */
export async function runGitBytes(
  cwd: string,
  args: readonly string[],
  options: GitOptions = {},
): Promise<Buffer> {
  if (CREATES_REPOSITORY.test(args[0]!)) return await startGit(cwd, args, options)
  await requireTrust(cwd, options.env?.GIT_DIR)
  const run = withoutForksHooks(cwd, args, hooks =>
    withLookFilters(cwd, args, options.env, storage => startGit(cwd, args, options, [...hooks, ...storage])),
  )
  return await run.catch((error: KnownError) => {
    // Callers read git's output in each error, also where the person didn't let git start.
    throw error instanceof GitError ? error : new GitError(error.message, error.reason)
  })
}

export async function runGit(cwd: string, args: readonly string[], options?: GitOptions): Promise<string> {
  return (await runGitBytes(cwd, args, options)).toString()
}
