import { relative, sep } from 'node:path'
import { inOneCommand } from '../../git/locate-repository.ts'
import { findRepository } from '../../git/repository.ts'
import { runGit, runGitBytes } from '../../git/run-git.ts'
import { readGitStatus } from '../../git/worktrees/worktree-changes.ts'
import { MAX_KEPT } from './file-state.ts'

/** Files that had no changes when a turn began: git has a copy of them, should the agent write before we can look. */
export class CommittedFiles {
  private known: { commit: string; changed: string[] } | undefined

  constructor(private readonly folder: string) {}

  async look(): Promise<void> {
    // Outside of a repository there is nothing to know.
    const status = await readGitStatus({ root: this.folder }, 'normal').catch(() => null)
    if (status?.headSha)
      this.known = {
        commit: status.headSha,
        changed: status.entries.flatMap(({ path, previousPath }) => [path, previousPath ?? path]),
      }
  }

  /** What a file held; null when there was none, nothing when git can't tell. */
  read(path: string): Promise<Buffer | null | undefined> {
    return inOneCommand(() => this.readKnown(path))
  }
  private async readKnown(path: string): Promise<Buffer | null | undefined> {
    // What comes to be known later may be the agent's work already.
    const { known } = this
    const repository = known && (await findRepository(this.folder))
    if (!repository) return undefined
    const { root } = repository
    const name = relative(root, path).replaceAll(sep, '/')
    // A new folder stands for all that is in it.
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
