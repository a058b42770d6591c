import { addListed } from '../changes.ts'
import { type OwnObjects, withOwnIndex } from '../own-index.ts'
import { NOBODY, READS_FILES } from '../write-stashes.ts'
import { exactPath, requireCommit, requireRepository, writeTree } from '../repository.ts'
import { runGit } from '../run-git.ts'
import { listUnmeant } from '../submodules.ts'
import { type CheckoutStatus, readFirstFiles, readGitStatus } from './worktree-changes.ts'

/**
 * Returns a commit with everything in a checkout, including uncommitted changes. Branches, files and the index aren't touched.
 */
export async function captureState(
  path: string,
  { objects = {}, status }: { objects?: OwnObjects; status?: CheckoutStatus } = {},
): Promise<string> {
  const { root, gitDir } = await requireRepository(path)
  const head = await requireCommit(root, 'HEAD')
  const { entries, hidesNew } = status ?? (await readGitStatus({ root }, 'all'))
  if (!entries.length) return head
  const unmeant = await listUnmeant(root, entries)
  const leftOut = [...readFirstFiles(root), ...unmeant].map(name => exactPath(name).replace('(', '(exclude,'))
  // Compressing large files would take longer than everything else, and own objects are deleted soon.
  const fast = objects.GIT_OBJECT_DIRECTORY ? ['-c', 'core.looseCompression=0'] : []
  const which = hidesNew ? '--update' : '--all'
  return await withOwnIndex(gitDir, async index => {
    const env = { ...NOBODY, ...index, ...objects }
    const input = [':/', ...leftOut].join('\0')
    await addListed(root, [...fast, 'add', which], { ...READS_FILES, input, env })
    const tree = await writeTree(root, env)
    // Git also lists a submodule in which files have changed, though it can't commit these from outside.
    if (tree === (await runGit(root, ['rev-parse', `${head}^{tree}`])).trim()) return head
    const args = ['commit-tree', '-p', head, '-m', 'Uncommitted changes', tree]
    return (await runGit(root, args, { env })).trim()
  })
}
