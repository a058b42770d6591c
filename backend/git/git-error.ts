import type { ExecFileException } from 'node:child_process'
import { dirname, resolve } from 'node:path'
import { type FailureReason, KnownError } from '@shared/errors.ts'
import { quoteWord } from '@system/shells.ts'
import { findFolderFault } from '../explain-folder.ts'
import { readRefusal } from './read-refusal.ts'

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

/** The error for files that git still lists as conflicts. Saving a resolved file in another editor doesn't stage it. */
export const unresolvedError = (before: string): GitError =>
  new GitError(
    `Resolve the conflicts before ${before}. If you have done that in another editor, open each file’s conflict here and press “Save and Stage”.`,
    'unresolved',
  )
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
      'The staged changes undo the whole last commit, so nothing would be left of it.',
      'nothingLeft',
      output,
    )
  return refusedError(output, 'A hook refused the commit and gave no reason.', output, 'commitRefused')
}

const REFUSED_PUSH = /^error: failed to push some refs/m
/**
 * Matches the remote's own words in the output of a refused push. Above them stands what the person's `pre-push` hook has printed,
 * which may be long and would hide the reason.
 */
const REMOTE_REFUSED = /^(?:remote: |To .+\n(?= ! \[))[^]*^ ! \[[^]*?(?=^error: )/m
/** Extracts the reason from the output of a refused push, in which the hook or the remote writes it in lines of its own. */
function explainRefusedPush(output: string): GitError {
  const said = (REMOTE_REFUSED.exec(output)?.[0] ?? output)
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
    `Another program is changing this repository. If none is running, delete the file that it left, ${lock}, and try again.`,
    undefined,
    output,
  )

const MANY = { changedFiles: 'manyChangedFiles', newFiles: 'manyNewFiles' } as const
/**
 * Returns the error for a change that would overwrite uncommitted files. It advises against stashing new files, because a stash
 * without untracked files leaves them in the way, and against committing ignored files, which may hold keys. The page offers help
 * by the error's reason, so the one about ignored files has none.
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

/** Turns the output of a failed git command into an error that a person understands. */
export function explain(error: ExecFileException, output: string, cwd: string, command: string): GitError {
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
  // Each of the libraries that git is built with says it in its own way. All name the certificate.
  const unsure = /^fatal: unable to access 'https:\/\/(?:[^@'/]*@)?([^'/]+).*': .*certificate/im.exec(
    output,
  )?.[1]
  if (unsure)
    return new GitError(
      `Git can't be sure that ${unsure} has answered, because the certificate isn't valid. If this network wants you to sign in, do that in a browser, then try again. If your company checks all connections, tell Git where its certificate is: git config --global http.sslCAInfo <file>`,
      undefined,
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
  if (closed && process.platform === 'win32')
    return new GitError(
      `Git may not write to ${resolve(cwd, closed)}. Check the folder's access rights, and whether Windows Security protects it under "Controlled folder access".`,
      undefined,
      output,
    )
  if (closed)
    return new GitError(
      `Some folders in ${resolve(cwd, closed)} belong to another user, so Git can't write there. If a container or sudo made them, run in a terminal: sudo chown -R "$USER" ${quoteWord(dirname(resolve(cwd, closed)))}`,
      'needsTerminal',
      output,
    )
  const unreadable = /^error: open\("(.+)"\): Permission denied$/m.exec(output)?.[1]
  if (unreadable && process.platform === 'win32')
    return new GitError(
      `Git can't read ${unreadable}, because another program has it open. Close that program, then try again. If the file should stay out of commits, add it to .gitignore.`,
      undefined,
      output,
    )
  if (unreadable)
    return new GitError(
      `Git can't read ${unreadable}. If a container or sudo made it, run in a terminal: sudo chown "$USER" ${quoteWord(resolve(cwd, unreadable))}. If it should stay out of commits, add it to .gitignore.`,
      'needsTerminal',
      output,
    )
  const held =
    /^error: unable to (?:unlink(?: old)? '(.+)'|create file (.+)): (?:Invalid argument|Permission denied|Device or resource busy)$/m.exec(
      output,
    )
  if (held && process.platform === 'win32')
    return new GitError(
      `Git can't change ${held[1] ?? held[2]}, because another program has it open. Close that program, then try again.`,
      undefined,
      output,
    )
  // Git itself only says that a filter has failed. Git LFS tells why above: an exhausted quota, an unreachable server or a lost file.
  const large = /^Error downloading object: (.+?) \([\da-f]{7}\): (?:.*\([\da-f]{64}\): )?(.+)$/m.exec(output)
  if (large)
    return new GitError(`Git LFS couldn't download ${large[1]}: ${large[2]!.trim()}`, undefined, output)
  if (/Please tell me who you are|empty ident name/.test(output))
    return new GitError(
      "Git doesn't know you yet. Enter the name and email address that your commits are to have, then try again.",
      'nameless',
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
