import { PULL_REQUEST_FILTERS } from '@shared/pull-requests/filters.ts'
import type { ForgeCapabilities } from '@shared/pull-requests/forge-accounts.ts'
import { pullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import { conversationKey, diffCommentKey } from '@shared/pull-requests/unsent-comments.ts'
import type { AgentWork } from '../ai/work-threads.ts'
import { OWN_WINDOW } from '../clients.ts'
import { isSameForge } from '@shared/forge-refs.ts'
import { listProjects } from '../workspace/app-data.ts'
import { noteSwitch } from '../git/own-switches.ts'
import type { Backend, Handlers, Invoke, Service } from '../service.ts'
import type { PullListener } from '../tasks/follow-pulls.ts'
import type { TaskForge } from '../tasks/workflow/open-task-pull.ts'
import { accountHandlers } from './account-handlers.ts'
import { pullClient } from './git/pull-client.ts'
import { ForgeAccounts } from './accounts/accounts.ts'
import { fetchAttachment, fetchOwnerPicture, readUpload } from './forge-files.ts'
import { AvailabilityBook } from './availability.ts'
import { createForge } from './forges/create-forge.ts'
import type { GitLogin } from '../git/remote-logins.ts'
import { createCommentDrafts } from './comment-drafts.ts'
import { KeptAnswers } from './kept-answers.ts'
import { LocalPulls } from './local-pulls.ts'
import { createTaskForge, NewPulls, normalizeDescription } from './new-pulls.ts'
import { Poller } from './poller.ts'
import { ProjectRepos } from './project-repos.ts'
import { listActions } from './pull-actions.ts'
import { difference, PullChanges, type ReviewChange } from './pull-changes.ts'
import { PullCheckouts } from './pull-checkouts.ts'
import { type OfPull, type Place, PullReader } from './pull-reader.ts'
import { createSemanticGrouping } from './semantic-grouping.ts'
import { ViewedMarks } from './viewed-marks.ts'

interface PullRequestsService extends Service {
  taskForge: TaskForge
  ownerPicture: (cwd: string) => Promise<Buffer | null>
  lookNow: () => void
  /** Call when automations have changed. Some may wait for news of pull requests. */
  noteWaiting: () => void
  /** Reads the shown pull requests again at once, because a push has changed them. */
  notePushed: () => void
  gitLogins: (cwd: string) => Promise<GitLogin[]>
  tell: (listener: PullListener) => void
  followAgents: (invoke: Invoke) => void
}

export function createPullRequestsService(backend: Backend, work: AgentWork): PullRequestsService {
  const accounts = new ForgeAccounts(backend)
  const repos = new ProjectRepos(() => accounts.origins())
  const kept = new KeptAnswers(backend)
  const availability = new AvailabilityBook(backend, accounts)
  const reader = new PullReader(backend, accounts, repos, kept, availability)
  const local = new LocalPulls(reader, accounts)
  const changes = new PullChanges(reader, local)
  const created = new NewPulls(backend, reader, accounts)
  const checkouts = new PullCheckouts(backend, reader, local, accounts)
  const poller = new Poller(backend, reader)
  const grouping = createSemanticGrouping(backend, work, reader, local)
  reader.followLines = local.followLines
  reader.noteMerged = local.noteMerged
  let listener: PullListener | undefined
  accounts.onChange = ({ forge, instance }) => {
    // The stored answers were made for the former account.
    kept.forget(`${forge}:${instance}/`)
    poller.lookNow()
  }

  accounts.findUsers = async origin => {
    const projects = listProjects(backend.database.documents)
    const used = await Promise.all(
      projects.map(async ({ id, path }) => {
        const repo = await repos.find(path).catch(() => null)
        // A project that the account can't see needs the new one.
        const isSeen = !availability
          .list(path)
          .some(({ kind }) => kind === 'notFound' || kind === 'forbidden')
        return repo && isSameForge(repo, origin) && isSeen ? id : []
      }),
    )
    return used.flat()
  }

  /** Reads something at the forge that a folder belongs to. Null if no forge is known there. */
  async function read<T>(cwd: string, ask: (place: Place) => Promise<T>): Promise<T | null> {
    const place = await reader.find(cwd)
    return place && (await ask(place))
  }
  const readPull = async <T>(of: OfPull, ask: (place: Place) => Promise<T>): Promise<T> =>
    await ask(await reader.findPull(of))
  const write = async (of: OfPull, change: Parameters<PullChanges['apply']>[1]) =>
    (await changes.apply(of, change)).pullRequest
  const review = (of: OfPull, change: ReviewChange) => changes.review(of, change)

  const marks = new ViewedMarks(backend)
  const keepsMarks = ({ forge }: Place) => forge.capabilities.support['threads.viewedFiles'] === 'emulated'
  const headOf = async (place: Place, number: number) =>
    (await reader.facts(place, number, false)).value.detail.headSha

  /** Returns what a folder's forge can do. That doesn't depend on an account. */
  async function capabilities(cwd: string): Promise<ForgeCapabilities | null> {
    const repo = await repos.find(cwd)
    return repo ? createForge(repo, { token: '' }).capabilities : null
  }

  const reads: Handlers = {
    get_forge_capabilities: ({ cwd }) => capabilities(cwd),
    async resolve_forge_repo({ cwd }) {
      const repo = await repos.find(cwd)
      return repo && { forge: repo.forge, instance: repo.instance, repoFullName: repo.repoFullName }
    },
    list_pull_requests: ({ cwd, filter, forceRefresh }) =>
      read(cwd, place => reader.list(place, filter, forceRefresh)),
    get_pull_request: ({ forceRefresh, ...of }) =>
      readPull(of, async place => {
        // If the pull request was opened before, its commits are here already.
        if (!reader.isKept(place, of.number)) local.prepare(place, of.number)
        return reader.toDetail(place, await reader.facts(place, of.number, forceRefresh))
      }),
    get_pull_request_timeline: ({ forceRefresh, ...of }) =>
      readPull(of, place => reader.timeline(place, of.number, forceRefresh)),
    get_pull_request_commits: of => readPull(of, place => local.commits(place, of.number)),
    get_pull_request_checks: ({ forceRefresh, ...of }) =>
      readPull(of, place => reader.checks(place, of.number, forceRefresh)),
    get_pull_request_review_threads: ({ forceRefresh, ...of }) =>
      readPull(of, place => reader.threads(place, of.number, forceRefresh)),
    get_pull_request_diff: of => readPull(of, place => local.diff(place, of.number)),
    get_pull_request_file_diff: ({ path, previousPath, ...of }) =>
      readPull(of, place => local.fileTexts(place, of.number, { path, previousPath })),
    find_pull_request_lines: ({ path, side, from, to, lines, ...of }) =>
      readPull(of, place => local.findLines(place, of.number, { path, side, from, to, lines })),
    get_pull_request_viewed_files: ({ forceRefresh, ...of }) =>
      readPull(of, async place => {
        if (!keepsMarks(place)) return await reader.viewedFiles(place, of.number, forceRefresh)
        return await marks.read(place, of.number, await headOf(place, of.number))
      }),
    get_pull_request_actions: of =>
      readPull(of, async place => {
        const { value } = await reader.facts(place, of.number, false)
        const actions = listActions(value, place.repo.remote, place.forge.capabilities.terminology)
        if (actions.mergeabilityChecking) poller.awaitMergeability(place, of.number)
        return actions
      }),
    get_pull_request_metadata_options: ({ cwd, text }) => read(cwd, place => reader.options(place, text)),
    get_commit_checks: ({ cwd, sha, forceRefresh }) =>
      read(cwd, async place => {
        const runs = await reader.commitChecks(place, sha, forceRefresh)
        const { forge, instance } = place.repo
        const missing = !runs && { unavailableReason: 'missingCommit' as const }
        return { forge, instance, runs: runs ?? [], ...missing }
      }),
    get_git_branch_pr_status: ({ cwd, branch, forceRefresh }) =>
      read(cwd, async place => {
        const wanted = branch ?? place.repo.branch
        return wanted ? await reader.branchStatus(place, wanted, forceRefresh) : null
      }),
    get_pull_request_availability: ({ cwd }) => availability.list(cwd),
    get_pull_request_signals: ({ cwd }) => poller.readSignals(cwd),
    get_pull_request_poll_status: () => poller.readStatus(),
    async refresh_pull_requests({ cwd, filters }) {
      // Reads all lists at once, with a single request. Lists that have changed are sent as events.
      const place = await reader.find(cwd)
      if (place) await reader.list(place, filters?.[0] ?? PULL_REQUEST_FILTERS[0], true)
      return null
    },
    set_pull_request_demand(shown, from = OWN_WINDOW) {
      poller.setDemand(from, shown)
      return null
    },
  }

  const comments = createCommentDrafts(backend, reader)
  const writes: Handlers = {
    ...comments.handlers,
    async merge_pull_request({ request, ...of }) {
      const { pullRequest, headBranchDeleteError } = await changes.apply(of, {
        kind: 'merge',
        request,
      })
      // New work begins with what was merged, also if nobody pulls. The answer doesn't wait for that.
      void accounts
        .gitLoginsIn(of.cwd)
        .then(logins => {
          const request = { cwd: of.cwd, limit: 1, unasked: true, logins }
          return pullClient.run('fetchRepository', request)
        })
        .catch((error: unknown) => console.error('[git] a merged branch could not be fetched:', error))
      return { pullRequest, ...(headBranchDeleteError && { headBranchDeleteError }) }
    },
    enable_pull_request_auto_merge: ({ request, ...of }) => write(of, { kind: 'enableAutoMerge', request }),
    disable_pull_request_auto_merge: of => write(of, { kind: 'disableAutoMerge' }),
    set_pull_request_ready: of => write(of, { kind: 'setDraft', draft: false }),
    convert_pull_request_to_draft: of => write(of, { kind: 'setDraft', draft: true }),
    close_pull_request: of => write(of, { kind: 'setOpen', open: false }),
    reopen_pull_request: of => write(of, { kind: 'setOpen', open: true }),
    update_pull_request: ({ edit, ...of }) => write(of, { kind: 'edit', edit }),
    async comment_on_pull_request({ body, ...of }) {
      const { repoFullName } = (await reader.findPull(of)).repo
      const keyOf = (projectId: string) => conversationKey(projectId, repoFullName, of.number)
      return await comments.post({ ...of, keyOf, body }, () => write(of, { kind: 'comment', body }))
    },
    update_pull_request_comment: ({ target, body, ...of }) =>
      write(of, { kind: 'editComment', target, body }),
    delete_pull_request_comment: ({ target, ...of }) => write(of, { kind: 'deleteComment', target }),
    set_pull_request_labels: ({ labels, ...of }) =>
      write(of, ({ detail }) => {
        const known = detail.summary.labels.map(({ name }) => name)
        return { kind: 'labels', ...difference(known, labels) }
      }),
    set_pull_request_assignees: ({ assignees, ...of }) =>
      write(of, ({ detail }) => ({ kind: 'assignees', ...difference(detail.assignees, assignees) })),
    set_pull_request_reviewers: ({ reviewers, ...of }) =>
      write(of, ({ detail }) => ({ kind: 'reviewers', ...difference(detail.requestedReviewers, reviewers) })),
    request_pull_request_reviewers: ({ reviewers, ...of }) =>
      write(of, { kind: 'reviewers', add: reviewers, remove: [] }),
    toggle_pull_request_reaction: ({ target, content, ...of }) =>
      changes.react(of, { kind: 'react', target, content }),
    rerun_pull_request_check: ({ target, ...of }) => changes.rerun(of, { kind: 'rerun', target }),
    submit_pull_request_review: ({ submission, ...of }) =>
      comments.postReview(of, submission, () => review(of, { kind: 'review', submission })),
    create_pull_request_review_comment({ commitId, comment, ...of }) {
      const { path, side, line, body } = comment
      const keyOf = (projectId: string) => diffCommentKey(projectId, pullRequestId(of), path, side, line)
      return comments.post({ ...of, keyOf, body, commitId }, () =>
        review(of, { kind: 'lineComment', commitId, comment }),
      )
    },
    reply_to_pull_request_review_thread({ inReplyTo, body, ...of }) {
      const keyOf = (projectId: string) => diffCommentKey(projectId, pullRequestId(of), inReplyTo)
      return comments.post({ ...of, keyOf, body }, () => review(of, { kind: 'reply', inReplyTo, body }))
    },
    set_pull_request_review_thread_resolved: ({ threadNodeId, resolved, ...of }) =>
      review(of, { kind: 'resolve', threadNodeId, resolved }),
    async set_pull_request_file_viewed({ path, viewed, commitId, ...of }) {
      const place = await reader.findPull(of)
      if (!keepsMarks(place)) return await changes.markViewed(place, of.number, path, { viewed, commitId })
      marks.set(place, of.number, commitId, path, viewed)
      return null
    },
  }

  const around: Handlers = {
    get_pull_request_form_defaults: ({ cwd, head }) => created.defaults(cwd, head),
    list_pull_request_reviewer_candidates: ({ cwd, text }) => created.reviewerCandidates(cwd, text),
    get_git_branch_merge_preview: ({ cwd, base, head }) => created.preview(cwd, base, head),
    async create_pull_request({ cwd, draft }) {
      const made = await created.create(cwd, draft)
      const { forge, instance, summary } = made.pullRequest
      listener?.opened(cwd, { forge, instance, repoFullName: summary.repoFullName, number: summary.number })
      return made
    },
    prepare_pull_request_description: wanted => created.prepareDescription(wanted),
    normalize_generated_pull_request_description: ({ raw }) => normalizeDescription(raw),
    checkout_pull_request: of => noteSwitch(of.cwd, checkouts.checkOut(of)),
    create_pull_request_worktree: wanted => checkouts.addWorktree(wanted),
    get_git_pull_request_sync_status: of => checkouts.status(of),
    sync_git_pull_request_checkout: wanted => checkouts.sync(wanted),
    force_push_git_pull_request_checkout: wanted => checkouts.forcePush(wanted),
    fetch_forge_attachment: wanted => fetchAttachment(reader, accounts, wanted),
    async upload_forge_attachment({ cwd, name, contentType, path, dataBase64, ...to }) {
      const repo = await repos.findNamed(cwd, to)
      if (!repo) throw new Error(`This folder has no remote for ${to.repoFullName}.`)
      const { forge } = await accounts.requireConnection(repo, { isChange: true })
      if (!forge.upload) throw new Error('This forge takes no files from here. Attach it on its web page.')
      const data = await readUpload({ path, dataBase64 })
      return { markdown: await forge.upload(repo.repoFullName, { name, contentType, data }) }
    },
    get_pull_request_chat: of => ({ chatThreadId: readChat(of) }),
    link_ai_thread_to_pull_request_chat({ threadId, ...of }) {
      // Two panes may begin a chat about the same pull request at the same time. The first one's thread is kept for both.
      if (!readChat(of)) {
        const { number: pullRequestNumber, repoFullName } = of
        work.link(threadId, { kind: 'pullRequestChat', repoFullName, pullRequestNumber })
        backend.database.documents.put('pull-request-chat', chatKey(of), threadId)
      }
      return { chatThreadId: readChat(of) }
    },
  }
  const chatKey = ({ cwd, repoFullName, number }: OfPull) => `${cwd}\n${repoFullName}#${number}`
  const readChat = (of: OfPull) =>
    backend.database.documents.get<string>('pull-request-chat', chatKey(of)) ?? null

  return {
    handlers: { ...accountHandlers(accounts), ...reads, ...writes, ...around, ...grouping.handlers },
    tell(to) {
      listener = to
      reader.onMerged = to.merged
    },
    followAgents: invoke => grouping.follow(invoke),
    taskForge: createTaskForge(reader, created),
    ownerPicture: cwd => fetchOwnerPicture(reader, cwd),
    lookNow: () => poller.lookNow(),
    noteWaiting: () => poller.noteWaiting(),
    notePushed: () => poller.lookAtShown(),
    gitLogins: cwd => accounts.gitLoginsIn(cwd),
    close: () => poller.close(),
  }
}
