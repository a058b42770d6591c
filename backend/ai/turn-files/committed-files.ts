import { relative, sep } from 'node:path'
import { inOneCommand } from '../../git/locate-repository.ts'
import { findRepository } from '../../git/repository.ts'
import { runGit, runGitBytes } from '../../git/run-git.ts'
import { readGitStatus } from '../../git/worktrees/worktree-changes.ts'
import { MAX_KEPT } from './file-state.ts'

/** Files without changes at the start of a turn. Git has their content, in case the agent writes before its edit is reported. */
export class CommittedFiles {
  private known: { commit: string; changed: string[] } | undefined

  constructor(private readonly folder: string) {}

  async look(): Promise<void> {
    // Without a repository there are no committed files.
    const status = await readGitStatus({ root: this.folder }, 'normal').catch(() => null)
    if (status?.headSha)
      this.known = {
        commit: status.headSha,
        changed: status.entries.flatMap(({ path, previousPath }) => [path, previousPath ?? path]),
      }
  }

  /** A file's committed content; null when there was no file, undefined when git can't tell. */
  read(path: string): Promise<Buffer | null | undefined> {
    return inOneCommand(() => this.readKnown(path))
  }
  private async readKnown(path: string): Promise<Buffer | null | undefined> {
    // Use only the status from the turn's start. A later one could include the agent's changes.
    const { known } = this
    const repository = known && (await findRepository(this.folder))
    if (!repository) return undefined
    const { root } = repository
    const name = relative(root, path).replaceAll(sep, '/')
    // Git lists an untracked folder in place of all its files.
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
