import { invokeBackend } from '@/platform/backend-bridge.ts'

/** Returns the remote that receives tags and new branches. Null if there is none, or if Git isn't told which of several it is. */
export async function readMainRemote(cwd: string | undefined): Promise<string | null> {
  // If the remotes can't be read, "origin" is assumed. A push will then show the error.
  return cwd ? await invokeBackend('get_git_main_remote', { cwd }).catch(() => 'origin') : 'origin'
}

/** Returns the label of a button that publishes a branch. It names the remote if there are several. Null if there is none. */
export async function readPublishLabel(cwd: string, branch: string): Promise<string | null> {
  const [remotes, remote] = await Promise.all([
    invokeBackend('list_git_remotes', { cwd }).catch(() => ['origin']),
    invokeBackend('get_git_push_remote', { cwd, branch }).catch(() => null),
  ])
  if (remotes.length < 2) return remotes.length ? 'Publish' : null
  // Without a remote in the settings, the person is asked for one.
  return remote ? `Publish to ${remote}` : 'Publish…'
}
