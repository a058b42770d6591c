const MERGE = /^Merge pull request [#!](\d+) from /
const SQUASH = /\([#!](\d+)\)\s*$/

/** The pull request's number in the subject of a merge or squash commit. */
export function pullRequestNumberFromCommitMessage(subject: string): number | null {
  const number = Number((MERGE.exec(subject) ?? SQUASH.exec(subject))?.[1])
  return Number.isSafeInteger(number) && number > 0 ? number : null
}
