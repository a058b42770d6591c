import type { ForgeRepo } from '@shared/pull-requests/forge-accounts.ts'
import type { PullRequestSummary } from '@shared/pull-requests/records.ts'
import type { Lists } from './forges/forge.ts'

const keyOf = ({ forge, instance, repoFullName }: ForgeRepo, number: number) =>
  `${forge}:${instance}/${repoFullName}#${number}`

/**
 * Remembers reviews that the person has sent from Orvo. Forges may still list these pull requests as waiting for a review, some
 * for a while and some for ever. They are hidden until they change again.
 */
export class GivenReviews {
  /** For each pull request, the time of its last change when the review was sent. */
  private readonly given = new Map<string, string>()

  note(repo: ForgeRepo, { number, updatedAt }: PullRequestSummary): void {
    this.given.set(keyOf(repo, number), updatedAt)
  }
  leaveOut(repo: ForgeRepo, lists: Lists): Lists {
    const { reviewRequested } = lists
    if (!reviewRequested || !this.given.size) return lists
    const waits = ({ number, updatedAt }: PullRequestSummary) =>
      updatedAt > (this.given.get(keyOf(repo, number)) ?? '')
    const asked = new Set(reviewRequested.map(({ number }) => keyOf(repo, number)))
    const left = { ...lists, reviewRequested: reviewRequested.filter(waits) }
    // The forge no longer lists the pull request as waiting. If it does so again, that is a new request.
    for (const key of this.given.keys())
      if (key.startsWith(keyOf(repo, 0).slice(0, -1)) && !asked.has(key)) this.given.delete(key)
    return left
  }
}
