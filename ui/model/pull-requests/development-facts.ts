/*
 * Collects the facts shown about a pull request: its milestone, the issues it closes, local tasks,
 * the fork it comes from and auto-merge. Each fact is a plain record with an icon, a label and
 * optional link, tone or task, and what is absent adds no entry. Closing issues come from the
 * forge's linked issues or from the description, and both ways end in the same kind of item.
 */
import type { Task } from '@shared/contract/task-records.ts'
import type { ForgeCapabilities } from '@shared/pull-requests/forge-accounts.ts'
import type { LinkedIssue, PullRequestDetail } from '@shared/pull-requests/records.ts'
import { replaceEmojiShortcodes } from '@/model/app/emoji/emoji-short-codes.ts'
import { canUseForgeCapability } from '@/model/forges/forge-capabilities.ts'
import { buildForgeLink } from './forge-links.ts'
import { closingIssueItem, parseClosingIssueReferences } from './references.ts'
import type { BadgeTone } from './tone-badges.ts'

export interface PullRequestFact {
  id: string
  kind: 'milestone' | 'closingIssue' | 'localTask' | 'fork' | 'autoMerge'
  icon: string
  label: string
  detail?: string
  href?: string
  tone?: BadgeTone
  task?: { projectId: string; taskId: string }
}
type Capabilities = ForgeCapabilities | null | undefined

/**
 * Keyed in upper case because the lookup converts the state first. Other states, or none, keep the
 * default icon and get no tone.
 */
const ISSUE_LOOKS: Partial<Record<string, Pick<PullRequestFact, 'icon' | 'tone'>>> = {
  CLOSED: { icon: 'i-lucide-circle-check', tone: 'merged' },
  OPEN: { icon: 'i-lucide-circle-dot', tone: 'success' },
}
function linkedIssueFact(issue: LinkedIssue, repoFullName: string): PullRequestFact {
  // A linked issue that names no repository is taken to belong to the pull request's own.
  const reference = { number: issue.number, repoFullName: issue.repoFullName || repoFullName }
  return closingIssueItem(reference, repoFullName, {
    icon: 'i-lucide-circle-dot',
    ...ISSUE_LOOKS[issue.state?.toUpperCase() ?? ''],
    ...(issue.title && { detail: replaceEmojiShortcodes(issue.title) }),
    ...(issue.htmlUrl && { href: issue.htmlUrl }),
  })
}
/** The issues linked on the forge, or else those that the description closes. */
export function buildClosingIssueFacts(
  { body, linkedIssues }: Pick<PullRequestDetail, 'body' | 'linkedIssues'>,
  repoFullName: string,
  capabilities: Capabilities,
): PullRequestFact[] {
  // Checked before either source is read, so without this capability even issues already linked
  // are left out.
  if (!canUseForgeCapability(capabilities, 'threads.closingIssues')) return []
  // The two sources are never merged, so an issue that is both linked and mentioned in the
  // description isn't listed twice.
  if (linkedIssues.length) return linkedIssues.map(issue => linkedIssueFact(issue, repoFullName))
  return parseClosingIssueReferences(body, repoFullName).map(issue => {
    // Null if the forge has no template for issue pages; the fact then has no href at all.
    const href = buildForgeLink(capabilities, 'issue', issue)
    return closingIssueItem(issue, repoFullName, { icon: 'i-lucide-circle-dot', ...(href && { href }) })
  })
}

export function buildPullRequestFacts(
  pullRequest: PullRequestDetail,
  repoFullName: string,
  tasks: readonly Pick<Task, 'id' | 'number' | 'projectId' | 'title'>[],
  capabilities: Capabilities,
): PullRequestFact[] {
  const { autoMerge, headRepoFullName, isCrossRepository, milestone } = pullRequest
  const facts: PullRequestFact[] = []
  if (milestone)
    facts.push({
      id: 'milestone',
      kind: 'milestone',
      icon: 'i-lucide-milestone',
      label: replaceEmojiShortcodes(milestone.title),
      ...(milestone.htmlUrl && { href: milestone.htmlUrl }),
    })
  // Facts are returned in the order they are pushed, so moving a block changes the order of the
  // result.
  facts.push(...buildClosingIssueFacts(pullRequest, repoFullName, capabilities))
  // Sorting a copy leaves the caller's read-only list as it was.
  for (const { id, number, projectId, title } of tasks.toSorted((a, b) => a.number - b.number))
    facts.push({
      id: `local-task:${id}`,
      kind: 'localTask',
      icon: 'i-lucide-square-kanban',
      label: `Local task #${number}`,
      detail: title,
      task: { projectId, taskId: id },
    })
  // A cross-repository pull request without a head repository name gets no fork fact, since the
  // label would have nothing to name.
  if (isCrossRepository && headRepoFullName) {
    const href = buildForgeLink(capabilities, 'repo', { repoFullName: headRepoFullName })
    facts.push({
      id: 'fork',
      kind: 'fork',
      icon: 'i-lucide-git-fork',
      label: `From fork ${headRepoFullName}`,
      ...(href && { href }),
    })
  }
  if (autoMerge) {
    const { enabledBy, mergeMethod } = autoMerge
    // With the method "squash" and the user "ana", the label is "Auto-merge enabled (squash) by
    // ana"; either part may be missing.
    facts.push({
      id: 'autoMerge',
      kind: 'autoMerge',
      icon: 'i-lucide-timer',
      label: `Auto-merge enabled${mergeMethod ? ` (${mergeMethod})` : ''}${enabledBy ? ` by ${enabledBy}` : ''}`,
    })
  }
  return facts
}
