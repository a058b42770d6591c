/** Names by which what waits for a remote, or for a hook, can be stopped. A folder stands for all that a person sent from it. */

/** One branch of a folder, where others may be on their way, too. */
export const branchPlace = (cwd: string, branch: string): string => `${cwd}\0${branch}`
/** The commits of a pull request. */
export const pullRequestPlace = (cwd: string, number: number): string => `${cwd}#${number}`
/** The commit that is being made in a folder, whose hooks may test for minutes. */
export const commitPlace = (cwd: string): string => `${cwd}#commit`
