import { type ForgeFields, isDefaultForgeRef, resolveForgeRef } from '../forge-refs.ts'

/** A pull request as commands and records name it: forge, repository and number. Without `forge`, the default one is meant. */
export interface PullRequestName extends ForgeFields {
  repoFullName: string
  number: number
}

declare const mark: unique symbol
/**
 * The name of a pull request as one text, such as "acme/app#12" or "gitlab:git.firm.test/acme/app#12". The number alone would mean
 * another pull request as soon as the project's folder gets a remote to the original of a fork.
 */
export type PullRequestId = string & { readonly [mark]: true }

export function pullRequestId(name: PullRequestName): PullRequestId {
  const { forge, instance } = resolveForgeRef(name)
  // The instance may have a path, whose slashes would be taken for the repository's.
  const place = isDefaultForgeRef(name) ? '' : `${forge}:${instance.replaceAll('/', '%2F')}/`
  // Remotes and forges may write the same repository differently. No forge distinguishes upper and lower case. A stored pane may
  // lack the repository; then commands are refused with the advice to open the pull request again.
  return `${place}${(name.repoFullName ?? '').toLowerCase()}#${name.number}` as PullRequestId
}
/** Returns the name as it is sent in commands. */
export function readPullRequestId(id: PullRequestId): PullRequestName {
  const [, forge, instance, repoFullName = '', number] = /^(?:([\w-]+):([^/]+)\/)?(.*)#(\d+)$/.exec(id) ?? []
  return {
    ...(forge && { forge, instance: instance!.replaceAll('%2F', '/') }),
    repoFullName,
    number: Number(number),
  }
}
export const pullRequestNumber = (id: PullRequestId): number => readPullRequestId(id).number
