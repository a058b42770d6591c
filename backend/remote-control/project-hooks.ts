import { hasHooks } from '../git/hooks.ts'
import { findRepository } from '../git/repository.ts'

/**
 * Tells if git runs hooks in a folder. Most hooks run files of the project, which may have come with a stranger's branch, so a
 * device has to be allowed to run scripts.
 */
export async function runsHooks(cwd: string): Promise<boolean> {
  const repository = await findRepository(cwd)
  return repository !== null && (await hasHooks(repository))
}
