import { invokeBackend } from '@/platform/backend-bridge.ts'

/** Names the remote that receives tags and new branches, for labels. Null if the repository has no remote. */
export async function nameMainRemote(cwd: string | undefined): Promise<string | null> {
  if (!cwd) return 'origin'
  try {
    const remote = await invokeBackend('get_git_main_remote', { cwd })
    // With several remotes, the repository may not say which one is meant. A push then tells how to set that.
    return remote ?? ((await invokeBackend('list_git_remotes', { cwd })).length ? 'the remote' : null)
  } catch {
    return 'origin' // A push will show the error.
  }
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
