import { findCommit } from '../../git/repository.ts'
import { type GitLogin, runAtForge } from '../../git/remote-logins.ts'

export interface PullBase {
  cwd: string
  remote: string
  /** The branch into which a pull request is to be merged. */
  base: string
  login: GitLogin | null
  /** Whether the state of the last fetch is enough, if the branch was there. */
  mayBeOld: boolean
}
/** Tells if a remote has a branch. Throws if the remote doesn't answer, because then nobody knows. */
export async function hasBase({ cwd, remote, base, login, mayBeOld }: PullBase): Promise<boolean> {
  if (mayBeOld && (await findCommit(cwd, `refs/remotes/${remote}/${base}`))) return true
  return (await runAtForge(cwd, ['ls-remote', remote, `refs/heads/${base}`], login)) !== ''
}
