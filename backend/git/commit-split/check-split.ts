/*
 * Tells whether a captured split still fits its folder, by comparing HEAD with the base and the
 * files on disk with the captured commit. The index for a checkout is built at its first check,
 * reused while the sha stays the same, and dropped when the sha changes or a check fails.
 */
import { removeFileSync } from '@system/files.ts'
import { copyIndex } from '../own-index.ts'
import { findCommit, type Repository, requireRepository } from '../repository.ts'
import { runGit } from '../run-git.ts'
import { hidesNewFiles } from '../worktrees/worktree-changes.ts'
import type { SplitSource } from './split-changes.ts'

/**
 * An index file for each checkout, filled with its captured state. It caches file times, so that a check for changes reads only
 * files written since.
 */
const indexes = new Map<string, { sha: string; index: Promise<string> }>()
const made = new Set<string>()
process.once('exit', () => {
  for (const index of made) removeFileSync(index)
})
function forget(gitDir: string): void {
  const known = indexes.get(gitDir)
  indexes.delete(gitDir)
  void known?.index.then(
    index => {
      removeFileSync(index)
      made.delete(index)
    },
    () => {},
  )
}
async function makeIndex({ gitDir, root }: Repository, sha: string): Promise<string> {
  const index = await copyIndex(gitDir)
  // Noted before `read-tree` runs. If that fails, `forget` gets no path to delete, and the exit
  // handler removes the file.
  made.add(index)
  await runGit(root, ['read-tree', '--reset', sha], { env: { GIT_INDEX_FILE: index } })
  return index
}

async function hasChanged(repository: Repository, sha: string): Promise<boolean> {
  const { gitDir, root } = repository
  if (indexes.get(gitDir)?.sha !== sha) {
    forget(gitDir)
    // The promise is stored at once, so that a second check of the same sha awaits this index and
    // doesn't build another.
    indexes.set(gitDir, { sha, index: makeIndex(repository, sha) })
  }
  const env = { GIT_INDEX_FILE: await indexes.get(gitDir)!.index }
  // Must come before `diff-files`, which would otherwise also report files whose times changed but
  // not their content. Exit code 1 only says that some files differ.
  await runGit(root, ['update-index', '-q', '--refresh'], { env, goodCodes: [1] })
  const listNew = ['ls-files', '--others', '--exclude-standard', '--directory', '--no-empty-directory']
  const [edited, added] = await Promise.all([
    runGit(root, ['diff-files', '--name-only', '--ignore-submodules=dirty'], { env }),
    hidesNewFiles(root).then(isHidden => (isHidden ? '' : runGit(root, listNew, { env }))),
  ])
  return edited !== '' || added !== ''
}

export async function checkSplit({ base, cwd, sha }: SplitSource): Promise<{
  headMoved: boolean
  worktreeChanged: boolean
}> {
  const repository = await requireRepository(cwd)
  const worktreeChanged = await hasChanged(repository, sha).catch((error: unknown) => {
    // Otherwise a rejected promise would stay in the map and fail each later check of this sha.
    forget(repository.gitDir)
    throw error
  })
  return { headMoved: (await findCommit(repository.root, 'HEAD')) !== base, worktreeChanged }
}
