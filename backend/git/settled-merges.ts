import { GitError, runGit } from './run-git.ts'

/** Refuses a rebase that would lose manual changes in merges: it recreates the other commits without them. */
export async function requireNoSettledMerge(
  root: string,
  /** Commits reachable from these aren't recreated. */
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
