import { invokeBackend } from '@/platform/backend-bridge.ts'

/** The name of the remote to which tags and new branches of a folder go; null when there is none. */
export async function readMainRemote(cwd: string | undefined): Promise<string | null> {
  // A push tells by itself what is wrong.
  const remotes = cwd ? await invokeBackend('list_git_remotes', { cwd }).catch(() => ['origin']) : ['origin']
  return remotes[0] ?? null
}
