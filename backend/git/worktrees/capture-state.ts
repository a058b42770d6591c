import { type OwnObjects, withOwnIndex } from '../own-index.ts'
import { NOBODY, READS_FILES } from '../put-away.ts'
import { requireCommit, requireRepository } from '../repository.ts'
import { runGit } from '../run-git.ts'
import { readGitStatus } from './worktree-changes.ts'

/**
 * Returns a commit with everything in a checkout, including uncommitted changes. Branches, files and the index aren't touched.
 */
export async function captureState(
  path: string,
  {
    objects = {},
    which = '--all',
  }: { objects?: OwnObjects; /** `--update` leaves out new files. */ which?: '--all' | '--update' } = {},
): Promise<string> {
  const { root, gitDir } = await requireRepository(path)
  const head = await requireCommit(root, 'HEAD')
  if (!(await readGitStatus({ root }, 'normal')).entries.length) return head
  // Compressing large files would take longer than everything else, and own objects are deleted soon.
  const fast = objects.GIT_OBJECT_DIRECTORY ? ['-c', 'core.looseCompression=0'] : []
  return await withOwnIndex(gitDir, async index => {
    const env = { ...NOBODY, ...index, ...objects }
    await runGit(root, [...fast, 'add', which, '--', ':/'], { ...READS_FILES, env })
    const tree = (await runGit(root, ['write-tree'], { env })).trim()
    const args = ['commit-tree', '-p', head, '-m', 'Uncommitted changes', tree]
    return (await runGit(root, args, { env })).trim()
  })
}
