import { type ForgeFields, resolveForgeRef } from '@shared/forge-refs.ts'

/** The part of a pull request's URL before its number. Only forges whose URLs follow a fixed pattern are listed. */
const PULL_PATHS: Partial<Record<string, string>> = {
  github: 'pull',
  gitlab: '-/merge_requests',
  forgejo: 'pulls',
  gitea: 'pulls',
}

export function buildPullRequestWebUrl(
  repoFullName: string,
  number: number,
  forgeRef: ForgeFields,
): string | null {
  const { forge, instance } = resolveForgeRef(forgeRef)
  const path = PULL_PATHS[forge]
  return path ? `https://${instance}/${repoFullName}/${path}/${number}` : null
}

export function buildPullRequestCommitUrl(
  repoFullName: string,
  number: number,
  sha: string,
  forgeRef: ForgeFields,
): string | null {
  const page = buildPullRequestWebUrl(repoFullName, number, forgeRef)
  if (!page) return null
  return resolveForgeRef(forgeRef).forge === 'gitlab'
    ? `${page}/diffs?commit_id=${sha}`
    : `${page}/commits/${sha}`
}
