import type { PullRequestId } from '@shared/pull-requests/pull-request-id.ts'

// Keys of records in the store that belong to a project, a thread or an extension.

export function projectScopedKey(projectId: string, name: string): string {
  return `${projectId}:${name}`
}
export function projectIdOfKey(key: string): string {
  return key.split(':')[0]!
}
export function pullRequestKey(projectId: string, pullId: PullRequestId): string {
  return `${projectId}#${pullId}`
}
/** The key by which earlier versions stored something about a pull request: without its repository. */
export const numberedPullRequestKey = (key: string): string => key.replace(/#.*#/, '#')
/** Returns the id of the project to which a pull request's key belongs. */
export function pullRequestKeyBase(key: string): string {
  const end = key.indexOf('#')
  return end < 0 ? key : key.slice(0, end)
}
export function aiThreadKey(threadId: string): string {
  return `ai:${threadId}`
}
export function extensionPanelId(extensionId: string, panelId: string): string {
  return `extension:${extensionId}:${panelId}`
}
