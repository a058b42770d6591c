import { relative } from 'node:path'
import { isSameAddress } from './remote-address.ts'
import { listRemotes } from './remote-names.ts'
import { findRepository } from './repository.ts'
import { runGit } from './run-git.ts'

/** Marks by which a repository is known again when it is cloned anew or copied to another disk. */
export interface RepositoryOrigin {
  /** Address of the main remote. Empty if there is none. */
  remote: string
  /** Empty if there is none yet. */
  firstCommit: string
  /** Path of the folder within the repository. */
  part: string
}

export async function readOrigin({ cwd }: { cwd: string }): Promise<RepositoryOrigin | null> {
  const repository = await findRepository(cwd)
  if (!repository) return null
  const { root } = repository
  const [main] = await listRemotes(root)
  const remote = main && (await runGit(root, ['config', '--get', `remote.${main}.url`], { goodCodes: [1] }))
  // Merging another repository brings its first commit along. The oldest one is listed last.
  const first = await runGit(root, ['rev-list', '--max-parents=0', 'HEAD']).catch(() => '')
  return {
    remote: remote?.trim() ?? '',
    firstCommit: first.trim().split('\n').at(-1)!,
    part: relative(root, cwd),
  }
}

/** Tells if two folders are the same part of one repository. Different remotes may have grown from the same first commit. */
export function isSameOrigin(one: RepositoryOrigin, other: RepositoryOrigin): boolean {
  if (one.part !== other.part) return false
  if (one.remote && other.remote) return isSameAddress(one.remote, other.remote)
  return one.firstCommit !== '' && one.firstCommit === other.firstCommit
}
