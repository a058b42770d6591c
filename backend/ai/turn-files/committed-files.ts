import { relative, sep } from 'node:path'
import { inOneCommand } from '../../git/locate-repository.ts'
import { findRepository } from '../../git/repository.ts'
import { runGit, runGitBytes } from '../../git/run-git.ts'
import { readGitStatus } from '../../git/worktrees/worktree-changes.ts'
import { MAX_KEPT } from './file-state.ts'

/**
 * Files that had no uncommitted changes at the start of a turn. Their old content can be read from git, if the agent writes to
 * one before it reports the edit.
 */
export class CommittedFiles {
  private known: { commit: string; changed: string[] } | undefined

  constructor(private readonly folder: string) {}

  async look(): Promise<void> {
    // Fails outside of a repository, where no files are committed.
    const status = await readGitStatus({ root: this.folder }, 'normal').catch(() => null)
    if (status?.headSha)
      this.known = {
        commit: status.headSha,
        changed: status.entries.flatMap(({ path, previousPath }) => [path, previousPath ?? path]),
      }
  }

  /** Returns a file's committed content. Null if the file didn't exist, undefined if git can't tell. */
  read(path: string): Promise<Buffer | null | undefined> {
    return inOneCommand(() => this.readKnown(path))
  }
  private async readKnown(path: string): Promise<Buffer | null | undefined> {
    // Uses only the status from the start of the turn. A later one could already include the agent's changes.
    const { known } = this
    const repository = known && (await findRepository(this.folder))
    if (!repository) return undefined
    const { root } = repository
    const name = relative(root, path).replaceAll(sep, '/')
    // Also checks for folders, because git lists an untracked folder in place of its files.
    if (
      known.changed.some(changed => changed === name || (changed.endsWith('/') && name.startsWith(changed)))
    )
      return undefined
    const entry = await runGit(root, ['ls-tree', known.commit, '--', `:(literal)${name}`])
    if (!entry)
      return (await runGit(root, ['check-ignore', '--', path], { goodCodes: [1] })) ? undefined : null
    if (!entry.startsWith('100')) return undefined
    const options = { maxOutput: MAX_KEPT }
    return await runGitBytes(root, ['cat-file', '--filters', `${known.commit}:${name}`], options)
  }
}
