import type { PullRequestId } from './pull-requests/pull-request-id.ts'

/**
 * Names by which running calls of a remote or a hook can be stopped. A folder's path stands for everything that the person
 * started there.
 */

/** The push of a single branch, because several may be pushed from a folder at once. */
export const branchPlace = (cwd: string, branch: string): string => `${cwd}\0${branch}`
export const pullRequestPlace = (cwd: string, pullId: PullRequestId): string => `${cwd}\0${pullId}`
/** The commit that is being created in a folder. Its hooks may run for minutes. */
export const commitPlace = (cwd: string): string => `${cwd}#commit`

/** Message after a push was stopped, as it may have reached the remote before. */
export const STOPPED_AT_REMOTE = 'The remote may have taken it all the same. A fetch tells.'
