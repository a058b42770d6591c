import { invokeBackend } from '@/platform/backend-bridge.ts'

/** Returns the name of the remote that receives tags and new branches, or null if there is none. */
export async function readMainRemote(cwd: string | undefined): Promise<string | null> {
  // If the remotes can't be read, "origin" is assumed. A push will then show the error.
  const remotes = cwd ? await invokeBackend('list_git_remotes', { cwd }).catch(() => ['origin']) : ['origin']
  return remotes[0] ?? null
}
