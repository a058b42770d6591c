import { runGit } from './run-git.ts'

/** Makes a folder a repository, with the branch that the person's settings name. */
export async function initRepository({ cwd }: { cwd: string }): Promise<null> {
  await runGit(cwd, ['init', '--quiet'])
  return null
}
