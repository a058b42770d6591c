import type { ForgeItemId } from '@shared/pull-requests/item-id.ts'
import type { ChangeResult, PullRequestChange } from '../forge.ts'
import { requireSeen } from '../forge.ts'
import { ForgeError } from '../http.ts'
import type { GitLabApi } from './api.ts'
import type { RequestRecord } from './records.ts'
import { createReviewSender, toPosition } from './send-reviews.ts'
import { createPeopleSetter } from './set-people.ts'

/** Returns the function that changes a merge request. */
export function createChanges(api: GitLabApi) {
  const { http, projectPath, requestPath, readRequest, readDiscussions, askByRight } = api
  const setPeople = createPeopleSetter(api)
  const submitReview = createReviewSender(api, setPeople)

  async function findDiscussion(repo: string, number: number, noteId: ForgeItemId): Promise<string> {
    const discussions = await readDiscussions(repo, number)
    const found = discussions.find(({ notes }) => notes.some(({ id }) => String(id) === String(noteId)))
    if (!found) throw new ForgeError('notFound', 'This thread is gone. Refresh to see what is left.')
    return found.id
  }

  async function change(repo: string, number: number, wanted: PullRequestChange): Promise<ChangeResult> {
    const path = requestPath(repo, number)
    const update = (body: object) => http.ask(path, { method: 'PUT', body })
    switch (wanted.kind) {
      case 'merge':
      case 'enableAutoMerge': {
        const { method, commitTitle, commitMessage, headSha, deleteBranch } = wanted.request
        const message = [commitTitle, commitMessage].filter(Boolean).join('\n\n')
        const field = method === 'squash' ? 'squash_commit_message' : 'merge_commit_message'
        const answer = await askByRight<RequestRecord>('merge', `${path}/merge`, {
          method: 'PUT',
          body: {
            sha: headSha,
            squash: method === 'squash',
            should_remove_source_branch: deleteBranch,
            ...(message && method !== 'rebase' && { [field]: message }),
            ...(wanted.kind === 'enableAutoMerge' && { merge_when_pipeline_succeeds: true }),
          },
        })
        // GitLab also accepts a merge that it hasn't carried out yet, or gives up.
        if (wanted.kind === 'merge' && answer.state !== 'merged')
          throw new ForgeError(
            'failed',
            answer.merge_error || 'GitLab hasn’t merged it yet. Look again before you repeat it.',
          )
        break
      }
      case 'disableAutoMerge':
        await http.ask(`${path}/cancel_merge_when_pipeline_succeeds`, { method: 'POST' })
        break
      case 'setDraft': {
        // GitLab marks a draft by the beginning of its title.
        const title = (await readRequest(repo, number)).title.replace(/^(\[?(draft|wip)\]?:?\s*)+/i, '')
        await update({ title: wanted.draft ? `Draft: ${title}` : title })
        break
      }
      case 'setOpen':
        await update({ state_event: wanted.open ? 'reopen' : 'close' })
        break
      case 'edit': {
        const { title, body, base } = wanted.edit
        await update({
          ...(title !== undefined && { title }),
          ...(body !== undefined && { description: body }),
          ...(base !== undefined && { target_branch: base }),
        })
        break
      }
      case 'comment':
        await http.ask(`${path}/notes`, { method: 'POST', body: { body: wanted.body } })
        break
      case 'editComment':
        await http.ask(`${path}/notes/${wanted.target.id}`, { method: 'PUT', body: { body: wanted.body } })
        break
      case 'deleteComment':
        await http.ask(`${path}/notes/${wanted.target.id}`, { method: 'DELETE' })
        break
      case 'labels':
        await update({
          ...(wanted.add.length && { add_labels: wanted.add.join(',') }),
          ...(wanted.remove.length && { remove_labels: wanted.remove.join(',') }),
        })
        break
      case 'assignees':
      case 'reviewers':
        await setPeople(repo, number, wanted.kind, wanted)
        break
      case 'rerun': {
        if (wanted.target.kind === 'actionsRun') throw new Error('GitLab runs single jobs again.')
        const { head_pipeline: pipeline } = await readRequest(repo, number)
        const project = projectPath(pipeline?.project_id ?? repo)
        await http.ask(`${project}/jobs/${wanted.target.checkRunId}/retry`, { method: 'POST' })
        break
      }
      case 'review':
        await submitReview(repo, number, wanted.submission)
        break
      case 'lineComment': {
        const record = await readRequest(repo, number)
        requireSeen(record.diff_refs?.head_sha, wanted.commitId)
        const body = { body: wanted.comment.body, position: toPosition(record, wanted.comment) }
        await http.ask(`${path}/discussions`, { method: 'POST', body })
        break
      }
      case 'reply': {
        const discussion = await findDiscussion(repo, number, wanted.inReplyTo)
        const body = { body: wanted.body }
        await http.ask(`${path}/discussions/${discussion}/notes`, { method: 'POST', body })
        break
      }
      case 'resolve': {
        const discussion = encodeURIComponent(wanted.threadNodeId)
        const body = { resolved: wanted.resolved }
        await http.ask(`${path}/discussions/${discussion}`, { method: 'PUT', body })
        break
      }
      case 'react':
      case 'viewed':
        throw new Error('This isn’t possible at GitLab from here.')
    }
    return {}
  }
  return change
}
