import { noteFork } from './fork-branches.ts'
import { hasHooks } from './hooks.ts'
import { findUntrustedFork, requireTrustedFiles } from './trust.ts'

/** Commands that run no hooks. */
const READS =
  /^(blame|cat-file|check-attr|check-ignore|check-ref-format|config|diff|diff-files|diff-index|diff-tree|for-each-ref|hash-object|log|ls-files|ls-remote|ls-tree|merge-base|merge-tree|remote|rev-list|rev-parse|show|status|var|write-tree)$/
/** Commands whose hooks people rely on. They don't run without them. */
const NEEDS_HOOKS = /^(am|cherry-pick|commit|merge|pull|push|rebase|revert)$/
const MAKES_NO_COMMIT = /^--(abort|ff-only|quit|skip)$/
/** Commands that bring another commit's files into a checkout. Their last hooks run after that, and may be among these files. */
const TAKES_FILES = /^(cherry-pick|merge|pull|rebase)$/

const after = (args: readonly string[], option: RegExp) =>
  args.slice(args.findIndex(arg => option.test(arg)) + 1 || args.length)

/** Returns a git command and its arguments, without the options before it. */
export const findCommand = (given: readonly string[]): readonly string[] =>
  given.slice(given.findIndex((arg, at) => !arg.startsWith('-') && given[at - 1] !== '-c'))

interface NewBranch {
  name: string
  start: string | undefined
}
/** Finds out which branch a git command creates, and where that begins. */
function findNewBranch(command: string, args: readonly string[]): NewBranch | null {
  if (command === 'worktree') {
    const [name] = after(args, /^-b$/)
    return name ? { name, start: args.at(-1) } : null
  }
  const isChange = args.some(arg => /^(--(move|delete|set-upstream-to.*)|-[dDmM])$/.test(arg))
  const [name, start] =
    command === 'switch'
      ? after(args, /^--(force-)?create$/)
      : command === 'branch' && !isChange
        ? after(args, /^--$/)
        : []
  return name ? { name, start } : null
}
/** Finds the commit whose files a git command brings into a checkout. Undefined if it only goes on with an earlier command. */
function findTaken(command: string, args: readonly string[]): string | undefined {
  const [commit = args.at(-1)] = after(args, /^--onto$/)
  return TAKES_FILES.test(command) && !commit?.startsWith('--') ? commit : undefined
}

/**
 * Runs a git command. Where the files came from a fork that the person doesn't trust yet, they are asked before its hooks would
 * check a commit or a push. All other commands run without hooks there, so that a pull request can be checked out and read. The
 * person is also asked before a fork's files are merged into others, if hooks or programs there would run them.
 */
export async function withoutForksHooks<Result>(
  cwd: string,
  given: readonly string[],
  run: (options: readonly string[]) => Promise<Result>,
): Promise<Result> {
  const [command = '', ...args] = findCommand(given)
  if (READS.test(command)) return await run([])
  const created = findNewBranch(command, args)
  const source = created && (await findUntrustedFork(cwd, created.start))
  const isCheckout = command === 'switch' || (command === 'worktree' && args[0] === 'add')
  const fork =
    created && isCheckout ? source : await findUntrustedFork(cwd, isCheckout ? args.at(-1) : undefined)
  const needsHooks = NEEDS_HOOKS.test(command) && !args.some(arg => MAKES_NO_COMMIT.test(arg))
  const start = created ? created.start : args.at(-1)
  // A development server that runs in the folder would take up the new files at once. A branch without another start brings none.
  if (fork && command === 'switch' && start) await requireTrustedFiles(cwd, start)
  const asks = fork !== null && needsHooks && (await hasHooks(fork))
  if (asks) await requireTrustedFiles(cwd)
  const taken = fork ? undefined : findTaken(command, args)
  const other = taken === undefined ? null : await findUntrustedFork(cwd, taken)
  if (other) await requireTrustedFiles(cwd, taken, await hasHooks(other))
  const result = await run(fork && !asks ? ['-c', 'core.hooksPath=/dev/null'] : [])
  if (source) await noteFork(source, created!.name, source.fork)
  return result
}
