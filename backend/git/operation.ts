import { readFile, stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { GitOperation } from '@shared/contract/git.ts'
import { GitError } from './git-error.ts'

const read = (...path: string[]) =>
  readFile(join(...path), 'utf8').then(
    text => text.trim(),
    () => null,
  )
const exists = (...path: string[]) =>
  stat(join(...path)).then(
    () => true,
    () => false,
  )

/** Tells if an unfinished merge, rebase, cherry-pick or revert prevents switching branches and rebasing. A bisect doesn't. */
export async function isHeldByOperation(gitDir: string): Promise<boolean> {
  const operation = await readOperation(gitDir, [])
  return operation !== null && operation.kind !== 'bisect'
}

/** Names of the operations in sentences. */
export const NAMES = {
  merge: 'merge',
  rebase: 'rebase',
  cherryPick: 'cherry-pick',
  revert: 'revert',
  bisect: 'bisect',
  am: '“git am”',
}
/**
 * Refuses to start an operation during another one: git would lose a merge that is stashed, and start a cherry-pick in the middle
 * of a rebase.
 */
export async function requireNothingBegun(gitDir: string): Promise<void> {
  const operation = await readOperation(gitDir, [])
  if (operation && operation.kind !== 'bisect')
    throw new GitError(`A ${NAMES[operation.kind]} is under way here. Continue or abort it first.`)
}

/** Tells if git's `--autostash` has set uncommitted changes aside until an operation ends. */
export async function hasAutostash(gitDir: string): Promise<boolean> {
  const places = ['rebase-merge/autostash', 'rebase-apply/autostash', 'MERGE_AUTOSTASH']
  return (await Promise.all(places.map(place => exists(gitDir, place)))).includes(true)
}

const shortName = (ref: string | null) => ref?.replace(/^refs\/(heads|remotes)\//, '')
/** Returns the name of the branch that is rebased onto. Git stores only its commit, but writes the name into HEAD's log. */
async function readOnto(gitDir: string, folder: string): Promise<string | undefined> {
  const commit = await read(gitDir, folder, 'onto')
  if (!commit) return undefined
  const notes = (await read(gitDir, 'logs', 'HEAD'))?.split('\n') ?? []
  const start = notes.findLast(note => note.includes(` ${commit} `) && note.includes('(start): checkout '))
  const name = shortName(start?.split('(start): checkout ')[1] ?? commit)!
  return name === commit ? commit.slice(0, 8) : name
}
/** Finds the subject of the commit that is being reverted. Git calls the revert of a revert "Reapply". */
function findReverted(message: string): string | undefined {
  const [, verb, subject] = /^(Revert|Reapply) "(.+)"$/m.exec(message) ?? []
  return verb === 'Reapply' ? `Revert "${subject}"` : subject
}
const count = (text: string | null) => (text && Number(text) ? Number(text) : undefined)

/** Returns the commits that an unfinished rebase or cherry-pick of several commits still has to repeat. */
export async function readCommitsToDo(gitDir: string): Promise<string[]> {
  const todo = (await read(gitDir, 'rebase-merge/git-rebase-todo')) ?? (await read(gitDir, 'sequencer/todo'))
  return [...(todo ?? '').matchAll(/^\w+ (?:-[cC] )?([\da-f]{7,})\b/gm)].map(([, id]) => id!)
}
/** Reads the steps of a rebase, from that at which it stopped on. */
async function readSteps(gitDir: string): Promise<string[]> {
  const [done, todo] = await Promise.all(
    ['done', 'git-rebase-todo'].map(async name => (await read(gitDir, 'rebase-merge', name)) ?? ''),
  )
  return [done!.slice(done!.lastIndexOf('\n') + 1), ...todo!.split('\n')]
}
/** Counts the commits whose messages the person wants to change in a rebase, from the step at which it stopped on. */
export async function countNewMessages(gitDir: string): Promise<number> {
  return (await readSteps(gitDir)).filter(step => /^(r|reword) /.test(step)).length
}
/** Tells if a rebase still joins commits into one. */
export async function hasJoinedCommits(gitDir: string): Promise<boolean> {
  return (await readSteps(gitDir)).some(step => /^(s|squash|f|fixup) /.test(step))
}
/** Returns the name of the branch or commit that a bisect goes back to at its end. */
export const readBisectStart = (gitDir: string): Promise<string | null> => read(gitDir, 'BISECT_START')

/**
 * Lists the branches that an unfinished rebase or bisect works on. HEAD is detached during both, so that these branches don't count
 * as checked out.
 */
export async function findHeldBranches(
  gitDir: string,
): Promise<{ operation: 'rebase' | 'bisect'; branches: string[] } | null> {
  // `rebase --update-refs` also moves the branches that lie on the way.
  const notes = ['rebase-merge/head-name', 'rebase-apply/head-name', 'rebase-merge/update-refs']
  const texts = await Promise.all(notes.map(note => read(gitDir, note)))
  const rebased = texts.flatMap(text => [...(text ?? '').matchAll(/^refs\/heads\/(.+)$/gm)])
  if (rebased.length) return { operation: 'rebase', branches: rebased.map(([, name]) => name!) }
  const start = await readBisectStart(gitDir)
  return start ? { operation: 'bisect', branches: [start] } : null
}

export async function readOperation(gitDir: string, conflictedPaths: string[]): Promise<GitOperation | null> {
  for (const folder of ['rebase-merge', 'rebase-apply']) {
    if (!(await exists(gitDir, folder))) continue
    const [step, total] = folder === 'rebase-merge' ? ['msgnum', 'end'] : ['next', 'last']
    const onto = await readOnto(gitDir, folder)
    const [head, done, all] = await Promise.all(
      ['head-name', step!, total!].map(name => read(gitDir, folder, name)),
    )
    return {
      // `git am` uses the folder of git's older way to rebase, and refuses the commands of a rebase.
      kind: (await exists(gitDir, folder, 'applying')) ? 'am' : 'rebase',
      conflictedPaths,
      ...(onto && { onto }),
      ...(head && { headName: shortName(head) }),
      ...(count(done!) && { step: count(done!) }),
      ...(count(all!) && { total: count(all!) }),
    }
  }
  const marks = [
    ['CHERRY_PICK_HEAD', 'cherryPick'],
    ['REVERT_HEAD', 'revert'],
    ['MERGE_HEAD', 'merge'],
    ['BISECT_LOG', 'bisect'],
  ] as const
  for (const [mark, kind] of marks) {
    if (!(await exists(gitDir, mark))) continue
    // The name of the merged branch, or the subject of the reverted commit, stands only in the commit message that git has
    // prepared.
    const message = (await read(gitDir, 'MERGE_MSG')) ?? ''
    const onto = kind === 'merge' && /^Merge (?:remote-tracking )?(?:branch|tag) '([^']+)'/.exec(message)?.[1]
    const subject = kind === 'revert' && findReverted(message)
    return { kind, conflictedPaths, ...(onto && { onto }), ...(subject && { subject }) }
  }
  // Between two commits of a longer cherry-pick or revert, neither CHERRY_PICK_HEAD nor REVERT_HEAD exists, only the list of
  // commits still to do.
  const next = await read(gitDir, 'sequencer', 'todo')
  if (next) return { kind: next.startsWith('revert') ? 'revert' : 'cherryPick', conflictedPaths }
  return null
}
