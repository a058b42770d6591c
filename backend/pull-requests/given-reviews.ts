import type { ForgeRepo } from '@shared/pull-requests/forge-accounts.ts'
import type { PullRequestSummary } from '@shared/pull-requests/records.ts'
import type { Lists } from './forges/forge.ts'

const keyOf = ({ forge, instance, repoFullName }: ForgeRepo, number: number) =>
  `${forge}:${instance}/${repoFullName}#${number}`

/**
 * Reviews that were sent from here. A forge's lists may ask for them for a while after that, and some always do: until
 * something else happens to the pull request, it waits for nobody here.
 */
export class GivenReviews {
  /** How the pull request stood then. */
  private readonly given = new Map<string, string>()

  note(repo: ForgeRepo, { number, updatedAt }: PullRequestSummary): void {
    this.given.set(keyOf(repo, number), updatedAt)
  }
  /** The lists without what was answered. */
  leaveOut(repo: ForgeRepo, lists: Lists): Lists {
    const { reviewRequested } = lists
    if (!reviewRequested || !this.given.size) return lists
    const waits = ({ number, updatedAt }: PullRequestSummary) =>
      updatedAt > (this.given.get(keyOf(repo, number)) ?? '')
    const asked = new Set(reviewRequested.map(({ number }) => keyOf(repo, number)))
    const left = { ...lists, reviewRequested: reviewRequested.filter(waits) }
    // The forge knows by now: whoever is asked again is asked.
    for (const key of this.given.keys())
      if (key.startsWith(keyOf(repo, 0).slice(0, -1)) && !asked.has(key)) this.given.delete(key)
    return left
  }
}
