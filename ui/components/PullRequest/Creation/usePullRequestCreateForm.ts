import { pullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { forgeDisplayName, isDefaultForgeRef } from '@shared/forge-refs.ts'
import { branchPlace } from '@shared/remote-places.ts'
import { computed, reactive, ref, watch } from 'vue'
import { keepReplacedText } from '@/components/Common/Keyboard/useFieldHistory.ts'
import { replaceEmojiShortcodes } from '@/model/app/emoji/emoji-short-codes.ts'
import { branchNameOnRemote } from '@/model/git/branch-rows.ts'
import { openPullRequestOfBranch } from '@/model/pull-requests/pull-request-of-branch.ts'
import { type Toast, useToastQueue } from '@/platform/backend-bridge.ts'
import { useProjectForgeOrigin } from '@/store/forges/forge-repos.ts'
import { dismissCommandNews } from '@/store/git/command-news.ts'
import { offerRemoteStop } from '@/store/git/offer-remote-stop.ts'
import { tellRemoteFirst } from '@/store/git/slow-work.ts'
import { subscribeGitWorktreeChanges } from '@/store/git/worktree-watch.ts'
import { generatePullRequestDescription } from '@/store/pull-requests/describe-pull-request.ts'
import { usePullRequests } from '@/store/pull-requests/pull-requests-area.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { unsentText, type WrittenEdit } from '../Dialogs/unsent-texts.ts'
import { usePullRequestActions } from '../Dialogs/usePullRequestActions.ts'

const emptyFields = () => ({
  base: '',
  head: '',
  title: '',
  body: '',
  draft: false,
  reviewers: [] as string[],
})
export type PullRequestCreateFields = ReturnType<typeof emptyFields>

/** The unsent text of a new pull request. It is restored when the dialog opens again. */
const unsentFor = (cwd: string, head: string) =>
  unsentText<Partial<PullRequestCreateFields>>('new', cwd, head)

export function usePullRequestCreateForm() {
  const app = useVelmora()
  const store = usePullRequests()
  const toasts = useToastQueue()
  const { edit: editPullRequest } = usePullRequestActions()
  const modal = computed(() => app.state.pullRequests.createModal)
  const fields = reactive(emptyFields())
  const branches = ref<string[]>([])
  const branchesLoading = ref(false)
  const drafting = ref(false)
  const submitError = ref<string | null>(null)
  const edited = reactive({ title: false, body: false, base: false })
  /** The last generated title and description. If the fields differ from them, the person has edited the text. */
  let drafted = { title: '', body: '' }

  const defaults = computed(() => modal.value.defaults)
  const headDefaults = computed(() => (defaults.value?.headBranch === fields.head ? defaults.value : null))
  const projectForge = useProjectForgeOrigin(() => modal.value.projectId)
  const forge = computed(() => defaults.value ?? projectForge.value ?? {})
  const missingScopes = computed(() =>
    isDefaultForgeRef(forge.value) ? (app.state.git.clonePicker.githubAuthStatus?.missingScopes ?? []) : [],
  )
  const of = () => [modal.value.cwd ?? '', fields.base, fields.head] as const
  const canPreview = computed(() => of().every(Boolean) && fields.base !== fields.head)
  const preview = computed(() => (canPreview.value ? store.getPullRequestCreatePreview(...of()) : null))
  const previewLoading = computed(() => canPreview.value && store.isPullRequestCreatePreviewLoading(...of()))
  const canSubmit = computed(
    () =>
      !!fields.title.trim() &&
      !!fields.base &&
      !!fields.head &&
      fields.base !== fields.head &&
      !modal.value.submitting,
  )

  /** An open pull request with the same two branches. The head branch may have another one with a different base. */
  const existing = computed(() => {
    const { projectId, submitting } = modal.value
    const known = submitting ? null : openPullRequestOfBranch(app.state, projectId ?? '', fields.head)
    return known?.baseRef === fields.base ? known : null
  })

  /** The two branches for which a title was proposed. The title then stays, even if commits are added. */
  let titledFor = ''
  function suggestTitle(): void {
    if (edited.title || previewLoading.value || titledFor === of().join('\n')) return
    if (preview.value) titledFor = of().join('\n')
    const [only, more] = preview.value?.commits ?? []
    fields.title = only && !more ? only.subject : fields.head
  }

  /** Branches on the forge, which can be used as base. */
  let pushed: readonly string[] = []
  /** Proposes a base branch. For a worktree, this is the branch into which the worktree will be merged. */
  function suggestBase(): void {
    if (edited.base) return
    const target = app.getGitLinkedWorktreeForPath(modal.value.cwd ?? '')?.worktree.targetBranch
    const base = target && pushed.includes(target) ? target : defaults.value?.baseBranch
    if (base && base !== fields.head) fields.base = base
  }

  /** The text is stored under the name of the head branch. Remembers this name, to remove the text when the branch changes. */
  let keptHead: string | null = null
  function keepUnsent(cwd: string): void {
    if (keptHead !== null) unsentFor(cwd, keptHead).keep(null)
    const { base, draft, head, title, body, reviewers } = fields
    const written = {
      ...(edited.title && title.trim() && { title }),
      ...(edited.body && body.trim() && { body }),
      ...(edited.base && { base }),
      ...(reviewers.length && { reviewers }),
      ...(draft && { draft }),
    }
    if (!Object.keys(written).length) return
    unsentFor(cwd, head).keep(written)
    keptHead = head
  }
  /** If the person has begun the text on the base branch and then created a branch, moves the text to the new branch. */
  function takeBegun(cwd: string, head: string): Partial<PullRequestCreateFields> | undefined {
    const begun = unsentFor(cwd, defaults.value?.baseBranch ?? '')
    const written = begun.read()
    if (!written || written.base) return
    unsentFor(cwd, head).keep(written)
    begun.keep(null)
    return written
  }
  function restoreUnsent(): void {
    const { cwd } = modal.value
    if (!cwd || edited.title || edited.body || keptHead === fields.head) return
    keptHead = fields.head
    const written = unsentFor(cwd, keptHead).read() ?? takeBegun(cwd, keptHead)
    if (written) edit(written)
  }

  watch(
    () => modal.value.cwd,
    async (cwd, before) => {
      if (before) keepUnsent(before)
      keptHead = null
      Object.assign(fields, emptyFields())
      Object.assign(edited, { title: false, body: false, base: false })
      branches.value = []
      pushed = []
      submitError.value = null
      titledFor = ''
      if (!cwd) return
      branchesLoading.value = true
      const known = await app.listGitBranches(cwd)
      if (modal.value.cwd !== cwd) return
      branches.value = known.flatMap(({ kind, shortName }) => (kind === 'local' ? shortName : []))
      branchesLoading.value = false
      pushed = known.flatMap(branch => (branch.kind === 'remote' ? branchNameOnRemote(branch) : []))
      suggestBase()
    },
    { immediate: true },
  )
  // Store each change at once, because the window may be closed while the dialog is open.
  watch([fields, edited], () => modal.value.cwd && keepUnsent(modal.value.cwd))
  watch(
    defaults,
    next => {
      if (!next) return
      fields.head ||= next.headBranch
      restoreUnsent()
      suggestBase()
      if (!edited.body && next.bodyTemplate) fields.body = next.bodyTemplate
    },
    { immediate: true },
  )
  watch(
    () => fields.head,
    head => {
      const { cwd, projectId } = modal.value
      if (!cwd || !head) return
      if (head !== defaults.value?.headBranch) void store.loadPullRequestCreateDefaults(head)
      if (projectId) void store.refreshBranchPrStatus(projectId, cwd, head)
    },
  )
  watch(
    () => [...of(), canPreview.value] as const,
    async () => {
      // While the commits load, an empty title prevents that the request is created with the title of other commits.
      if (!edited.title && titledFor !== of().join('\n')) fields.title = ''
      if (canPreview.value) await store.loadPullRequestCreatePreview(...of())
      suggestTitle()
    },
    { immediate: true },
  )

  // The commits may already be loading again when the first load ends, for example because a file has changed meanwhile.
  watch(previewLoading, isLoading => isLoading || suggestTitle())

  /** Loads the commits again, because some may be added while the dialog is open. */
  async function follow(): Promise<void> {
    if (modal.value.submitting || !fields.head) return
    void store.loadPullRequestCreateDefaults(fields.head)
    if (canPreview.value) await store.refreshPullRequestCreatePreview(...of())
  }
  watch(
    () => modal.value.cwd,
    (cwd, _, onCleanup) => cwd && onCleanup(subscribeGitWorktreeChanges(cwd, () => void follow())),
    { immediate: true },
  )

  function edit(change: Partial<PullRequestCreateFields>): void {
    Object.assign(fields, change)
    for (const field of ['title', 'body', 'base'] as const) if (field in change) edited[field] = true
  }

  /** Returns the person's own text of the description, without the last generated text and the repository's template. */
  function ownText(): string {
    const isRedrafted = !!drafted.body && fields.body.startsWith(drafted.body)
    const rest = isRedrafted ? fields.body.slice(drafted.body.length).trimStart() : fields.body
    return edited.body && rest.trim() ? rest : ''
  }
  /** Lets an agent write the title and description. A text by the person stays, below the new description. */
  async function draftWithAi(): Promise<boolean> {
    const { cwd, projectId } = modal.value
    const { base, head, title } = fields
    if (!projectId || !cwd || !base || !head || drafting.value) return false
    drafting.value = true
    try {
      // An agent fills in the template only if the person hasn't begun to do so.
      const template = ownText() ? null : (headDefaults.value?.bodyTemplate ?? null)
      const written = await generatePullRequestDescription({ projectId, cwd, base, head, template })
      if (!written || modal.value.cwd !== cwd || fields.head !== head) return false
      const before = { ...fields }
      const isOwnTitle = edited.title && !!fields.title.trim() && fields.title !== drafted.title
      if (!isOwnTitle && fields.title === title) edit({ title: written.title })
      if (written.body) edit({ body: [written.body, ownText()].filter(Boolean).join('\n\n') })
      drafted = written
      for (const field of ['title', 'body'] as const) keepReplacedText(before[field], fields[field])
      return true
    } catch (error) {
      toasts.add({
        title: 'Could not draft the description',
        description: toErrorMessage(error),
        icon: 'i-lucide-sparkles',
        color: 'error',
      })
      return false
    } finally {
      drafting.value = false
    }
  }

  /** Creates the pull request. This continues if the dialog is closed meanwhile. */
  async function submit(): Promise<boolean> {
    const opened = modal.value
    const { cwd, projectId } = opened
    if (!canSubmit.value || !cwd || !projectId) return false
    const { head } = fields
    const written: WrittenEdit = {
      ...(edited.title && { title: fields.title.trim() }),
      ...(edited.body && fields.body.trim() && { body: fields.body }),
    }
    const isPushed = headDefaults.value?.needsPush === true
    submitError.value = null
    const repoFullName = opened.defaults?.repoFullName ?? ''
    const tell = (
      title: string,
      description: string,
      color: 'success' | 'warning' | 'error',
      actions?: Toast['actions'],
    ) => toasts.add({ title, description, icon: 'i-lucide-git-pull-request', color, actions })
    const wait = offerRemoteStop(projectId, `The pull request of ${head}`, () => branchPlace(cwd, head))
    let created: Awaited<ReturnType<typeof store.createPullRequest>>
    try {
      const headSha = preview.value?.commits[0]?.sha
      const draft = { ...fields, title: fields.title.trim(), reviewers: [...fields.reviewers], headSha }
      created = await store.createPullRequest(cwd, draft).finally(wait.end)
    } catch (error) {
      if (wait.isStopped()) return false
      if (modal.value !== opened) tell('Could not create the pull request', toErrorMessage(error), 'error')
      else submitError.value = toErrorMessage(error)
      // Load commits that were added while the request was running.
      void follow()
      return false
    }
    unsentFor(cwd, head).keep(null)
    // The branch is pushed now, so remove messages about earlier failed pushes.
    if (isPushed) for (const name of ['Push', 'Publish']) dismissCommandNews(cwd, name)
    // The dialog may have been closed and opened again meanwhile. Leave its new text and the focus alone then.
    const isAwaited = modal.value === opened
    if (isAwaited) {
      Object.assign(fields, emptyFields())
      Object.assign(edited, { title: false, body: false, base: false })
      store.closePullRequestCreate()
    }
    const { number, title } = created.pullRequest.summary
    const pullId = pullRequestId({ ...created.pullRequest, ...created.pullRequest.summary })
    // If the pull request exists already, its title and description stay. The new texts are offered as an unsaved edit.
    const hasEdit = created.alreadyExisted && Object.keys(written).length > 0
    if (hasEdit) {
      const over = created.pullRequest.body ?? ''
      if (written.body && over && written.body !== over) written.body += `\n\n${over}`
      unsentText<WrittenEdit>('edit', projectId, pullId).keep({ ...written, over })
    }
    const open = async () => {
      await app.openPullRequestPaneInDedicatedTab({
        projectId,
        cwd: app.getProjectById(projectId)?.path ?? cwd,
        repoFullName: repoFullName || created.pullRequest.summary.repoFullName,
        number,
        label: `PR #${number} · ${replaceEmojiShortcodes(title)}`,
      })
      if (hasEdit) void editPullRequest(projectId, pullId, [])
    }
    tell(
      created.alreadyExisted ? `Pull request #${number} already exists` : `Opened pull request #${number}`,
      created.reviewerError || title,
      created.reviewerError ? 'warning' : 'success',
      isAwaited
        ? undefined
        : [{ label: 'Open', color: 'neutral', variant: 'outline', onClick: () => void open() }],
    )
    try {
      if (isAwaited) await open()
    } catch (error) {
      tell('Could not show the pull request', toErrorMessage(error), 'error')
    }
    void store.refreshPullRequests(projectId)
    void store.refreshBranchPrStatus(projectId, cwd, head, { forceRefresh: true })
    return true
  }

  /** Closing the dialog doesn't stop a running request, but a toast offers to stop it. */
  function close(): void {
    const { cwd, submitting } = modal.value
    const { head } = fields
    store.closePullRequestCreate()
    if (cwd && submitting) tellRemoteFirst(branchPlace(cwd, head))
  }

  return {
    close,
    fields,
    edit,
    existing,
    branches,
    branchesLoading,
    canSubmit,
    submit,
    submitError,
    preview,
    previewLoading,
    drafting,
    draftWithAi,
    defaults,
    headDefaults,
    missingScopes,
    canDraft: computed(() => !!preview.value?.commits.length),
    forgeName: computed(() => forgeDisplayName(forge.value)),
    needsPush: computed(() => headDefaults.value?.needsPush ?? false),
    dirtyPaths: computed(() => headDefaults.value?.dirtyPaths ?? []),
  }
}
