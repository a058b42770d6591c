import { GitError } from './git-error.ts'
import { runGit } from './run-git.ts'

/**
 * Refuses a rebase that would lose manual changes in merge commits, such as resolved conflicts. A rebase recreates the other
 * commits, but not the merges.
 */
export async function requireNoSettledMerge(
  root: string,
  /** Commits that the rebase keeps as they are, with all their ancestors. Merges among them lose nothing. */
  without: readonly string[],
  instead: string,
): Promise<void> {
  const show = ['--no-show-signature', '--remerge-diff', '--name-only', '--format=%x01%s']
  const args = ['log', '--merges', ...show, 'HEAD', '--not', ...without, '--']
  const merges = (await runGit(root, ['-c', 'core.quotePath=false', ...args])).split('\x01')
  for (const merge of merges) {
    const [title, ...files] = merge.split('\n').filter(Boolean)
    if (files.length)
      throw new GitError(
        `A rebase would leave out the merge “${title}”, and lose what was settled by hand in ${files[0]}. ${instead}`,
        'settledMerge',
      )
  }
}
