import { nameFew, pluralizeCount } from '@shared/count-text.ts'
import { findCommit } from './repository.ts'
import { runGit } from './run-git.ts'

/**
 * Names the commits of a branch that the checkout's branch contains, but no remote has yet. A push of the checkout's branch would
 * publish them as well. Null if there are none.
 */
export async function describeUnpublished({
  cwd,
  branch,
}: {
  cwd: string
  branch: string
}): Promise<string | null> {
  const tip = await findCommit(cwd, `refs/heads/${branch}`)
  if (!tip || !(await runGit(cwd, ['remote']))) return null
  const base = (await runGit(cwd, ['merge-base', tip, 'HEAD'], { goodCodes: [1] })).trim()
  if (!base) return null
  const log = await runGit(cwd, ['log', '--format=%s', base, '--not', '--remotes', '--'])
  const subjects = log.split('\n').filter(Boolean)
  if (!subjects.length) return null
  const commits = pluralizeCount(subjects.length, 'commit')
  return `${commits} of ${branch} that you haven't pushed: ${nameFew(subjects.map(subject => `“${subject}”`))}`
}
