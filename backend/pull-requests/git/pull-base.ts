import { findCommit } from '../../git/repository.ts'
import { type GitLogin, runAtForge } from '../../git/remote-logins.ts'

export interface PullBase {
  cwd: string
  remote: string
  /** Target branch of the pull request. */
  base: string
  login: GitLogin | null
  /** Accepts a branch that the last fetch has found, without asking the remote. */
  mayBeOld: boolean
}
/** Tells if a remote has a branch. Throws if the remote doesn't answer. */
export async function hasBase({ cwd, remote, base, login, mayBeOld }: PullBase): Promise<boolean> {
  if (mayBeOld && (await findCommit(cwd, `refs/remotes/${remote}/${base}`))) return true
  return (await runAtForge(cwd, ['ls-remote', remote, `refs/heads/${base}`], login)) !== ''
}
