/*
 * Connects the review features of the changes tab to the state it is given: comment actions, the
 * AI review, the verdict surface, menus, toolbar and shortcuts. It provides the review context and
 * surface to the components below and returns what the tab itself binds. Menu items, toolbar and
 * keyboard work on the same threads and the same actions, so a reply or a thread sent to an agent
 * takes one path wherever it starts. Provide calls and the pane scope need a running component
 * setup, so call it there.
 */
import { boundPullRequestId } from '@/model/pull-requests/references.ts'
import type { DropdownMenuItem } from '@nuxt/ui'
import { resolveForgeRef } from '@shared/forge-refs.ts'
import type { ForgeItemId } from '@shared/pull-requests/item-id.ts'
import type { ReviewThread } from '@shared/pull-requests/reviews.ts'
import { computed, type ComputedRef, ref } from 'vue'
import type {
  PullRequestDiffVerbs,
  PullRequestReviewVerbs,
} from '@/commands/shortcuts/pull-request-handles.ts'
import { provideDiffCommands } from '@/components/Git/Diff/diff-commands.ts'
import type { DiffFile, DiffFileEntry } from '@/model/git/diff-types.ts'
import { attempt } from '@/store/app/attempt.ts'
import { isLocalDesktopHost, openPathInEditor } from '@/store/app/open-local.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { requirePaneScope } from '@/components/Common/Panes/pane-scope.ts'
import { type PullRequestAiReview, usePullRequestAiReview } from '../Review/usePullRequestAiReview.ts'
import { provideReviewSurface, type ReviewSurface } from '../Review/review-surface.ts'
import { createReviewTargetItemsResolver } from '../Review/review-target-items.ts'
import { createThreadKeyboardActions } from '../Review/thread-keyboard-actions.ts'
import { usePullRequestReviewToolbar } from '../Review/usePullRequestReviewToolbar.ts'
import { provideReviewContext } from '../Threads/review-context.ts'
import { readPullRequestThreadContext } from '../Threads/thread-menu-actions.ts'
import { usePullRequestCommentActions } from '../Threads/usePullRequestCommentActions.ts'
import { usePullRequestForgeLink } from '../usePullRequestForgeLink.ts'
import type { PullRequestReviewState } from './usePullRequestReviewState.ts'

type PullRequestAiShortcuts = PullRequestAiReview['shortcuts']
export interface PullRequestChangesShortcuts extends PullRequestAiShortcuts {
  refresh: () => boolean
  comment: () => boolean
  openOnForge: () => boolean
  diff: PullRequestDiffVerbs & PullRequestReviewVerbs
}

/** Forges that don't let authors approve their own pull requests. */
const NO_OWN_VERDICT = new Set(['github', 'gitea', 'forgejo'])

/**
 * Waits for a field that may not be rendered yet, by looking once per animation frame. After 60
 * frames, about a second at 60 Hz, it gives up silently. Focusing doesn't scroll, so the position
 * that revealing a thread has set is kept.
 */
async function focusReply(find: () => HTMLElement | null | undefined): Promise<void> {
  for (let frames = 0; frames < 60; frames++) {
    await new Promise(requestAnimationFrame)
    const field = find()
    if (field) return field.focus({ preventScroll: true })
  }
}

export function usePullRequestChangesReview(source: {
  state: PullRequestReviewState
  root: () => HTMLElement | null
  diffArea: () => HTMLElement | null
  entries: () => readonly DiffFileEntry[]
  activeFileKey: () => string | null
  threads: () => readonly ReviewThread[]
  controller: PullRequestDiffVerbs
  revealThread: (thread: ReviewThread) => unknown
  toggleViewed: (file: DiffFile) => void
}): {
  ending: ReviewSurface['ending']
  resolveTargetItems: (element: Element) => DropdownMenuItem[][]
  toolbarItems: ComputedRef<DropdownMenuItem[]>
  shortcuts: PullRequestChangesShortcuts
} {
  const { activeFileKey, controller, diffArea, entries, revealThread, state, threads, toggleViewed } = source
  const { activeThreadId, binding, data, forgeName, review, showResolved, viewedFiles } = state
  const { actions } = review
  const { state: app } = useVelmora()

  const commentsOpen = ref(false)
  provideReviewContext({ commentsOpen, activeThreadId })
  provideDiffCommands('pullRequestDiff')
  const comments = usePullRequestCommentActions({
    projectId: () => binding.value?.projectId ?? null,
    // Null without a binding, as is the project above.
    pullId: () => binding.value && boundPullRequestId(app, binding.value),
  })
  const viewerLogin = computed(() => data.reviewThreads.value?.viewerLogin ?? null)
  // True only if the viewer is the author and the forge is in the set above. On another forge it
  // stays false even for the author, so it means "may not give a verdict" rather than plain
  // authorship.
  const isOwn = computed(() => {
    const pull = data.pullRequest.value
    const isAuthor = !!pull && pull.summary.authorLogin === viewerLogin.value
    return isAuthor && NO_OWN_VERDICT.has(resolveForgeRef(pull).forge)
  })
  const scope = requirePaneScope()
  const ai = usePullRequestAiReview({
    place: () =>
      binding.value && {
        pullId: boundPullRequestId(app, binding.value),
        repoFullName: binding.value.repoFullName,
        number: binding.value.number,
        projectId: binding.value.projectId,
        cwd: binding.value.cwd,
        tabId: scope.tabId,
        paneId: scope.paneId,
      },
    pullRequest: () => data.pullRequest.value,
    files: () => state.files.value,
    omittedFileCount: () => data.diff.value?.omittedFileCount ?? 0,
    threads,
    // An empty list of threads can mean "none" or "not loaded yet"; the raw result, which is null
    // until loaded, tells them apart.
    threadsLoaded: () => data.reviewThreads.value !== null,
    loadFileText: file => data.loadFileDiff({ file }),
    ensureData: data.ensureLoaded,
  })
  /** Sends a thread to an agent. Closes the list of comments, which would cover the question where to send the thread. */
  function sendToAi(thread: ReviewThread) {
    commentsOpen.value = false
    return ai.captureThread(thread)
  }
  // Merged is tested first, so a pull request that is both merged and closed reads "Merged
  // already". Before the pull request is loaded, the empty default gives null, as for an open one.
  const ending = computed(() => {
    const { merged, state: stands } = data.pullRequest.value?.summary ?? {}
    return merged ? 'Merged already' : stands === 'closed' ? 'Closed already' : null
  })
  provideReviewSurface({
    review,
    comments,
    viewerLogin,
    isOwn,
    ending,
    ready: computed(() => data.diff.value !== null),
    sendToAi,
  })
  const { openOnForge } = usePullRequestForgeLink(
    () => binding.value,
    () => data.pullRequest.value,
  )

  /** Finds the card of a thread. If the list of comments is open, it covers the diff, so take the card in the list. */
  function findCard(threadId: ForgeItemId): HTMLElement | null {
    // A thread can have two cards at once, one in the diff and one in the list, so all matches are
    // collected. The id is escaped because it becomes part of a selector.
    const cards = [
      ...document.querySelectorAll<HTMLElement>(`[data-thread-id="${CSS.escape(String(threadId))}"]`),
    ]
    const inDiff = cards.find(card => diffArea()?.contains(card))
    // With cards in both places, an open list gives the list card and a closed one the diff card.
    // If the list is open but has no card for the thread, the diff card is used after all.
    return (commentsOpen.value ? cards.find(card => card !== inDiff) : null) ?? inDiff ?? null
  }
  function openReply(thread: ReviewThread): void {
    actions.setReplyOpen(thread.id, true)
    // Reveal the thread only if no card exists yet. The card is looked up again in each frame
    // below, because revealing may render it later.
    if (!findCard(thread.id)) revealThread(thread)
    void focusReply(() => findCard(thread.id)?.querySelector<HTMLElement>('[data-thread-reply] textarea'))
  }
  const findThread = (id: ForgeItemId) => threads().find(thread => thread.id === id)
  const hasResolved = () => threads().some(({ isResolved }) => isResolved)

  // Null if no file is active or its key is no longer among the entries.
  const activeFile = () => entries().find(({ key }) => key === activeFileKey())?.file ?? null
  function openActiveFileInEditor(): boolean {
    const file = activeFile()
    const folder = binding.value?.cwd
    if (!file || !folder || !isLocalDesktopHost()) return false
    // The result isn't awaited: true means that opening was started, not that the editor has
    // opened. False means that there was no file, no folder or no local desktop.
    void attempt(app, openPathInEditor(`${folder}/${file.path}`))
    return true
  }
  const verbs = createThreadKeyboardActions({
    threads,
    activeThreadId,
    // Read at the time of the key press, from the element that has the focus then.
    focusedThreadId: () => readPullRequestThreadContext(document.activeElement)?.threadId ?? null,
    resolvingThreadIds: () => actions.resolvingThreadIds.value,
    setThreadResolved: actions.setThreadResolved,
    openReply,
    sendThreadToAi: sendToAi,
    showResolved,
    commentsOpen,
    diffShown: () => data.diff.value !== null,
    submitVerdict: review.submitVerdict,
    discardReview: review.discardReview,
    openActiveFileInEditor,
  })

  return {
    ending,
    resolveTargetItems: createReviewTargetItemsResolver({
      handlers: {
        // Menu items carry only an id, so the thread is looked up when the item is chosen. If a
        // refresh has removed it by then, nothing happens.
        reply(id) {
          const thread = findThread(id)
          if (thread) openReply(thread)
        },
        setResolved: actions.setThreadResolved,
        sendToAi(id) {
          const thread = findThread(id)
          if (thread) void sendToAi(thread)
        },
        edit: comments.startEdit,
        remove: comments.remove,
      },
      activeThreadId: () => activeThreadId.value,
      entries,
      isViewed: viewedFiles.isViewed,
      onToggleViewed: toggleViewed,
      threads,
      viewerLogin: () => viewerLogin.value,
    }),
    toolbarItems: usePullRequestReviewToolbar({
      controller,
      ai,
      activeFile,
      anchorFromSelection: actions.anchorFromSelection,
      refresh: data.refresh,
      openOnForge,
      forgeName: () => forgeName.value,
      showResolved: () => showResolved.value,
      canToggleResolved: hasResolved,
      toggleResolved: verbs.toggleResolvedThreads,
    }),
    shortcuts: {
      // Returns whether there is a pull request to refresh, without waiting for the data.
      refresh() {
        if (binding.value) void data.refresh()
        return binding.value !== null
      },
      comment() {
        const selection = getSelection()
        // Only a selection that isn't empty and starts inside the diff counts. Otherwise false is
        // returned and no comment is begun.
        if (!selection || selection.isCollapsed || !diffArea()?.contains(selection.anchorNode)) return false
        actions.anchorFromSelection()
        return true
      },
      ...ai.shortcuts,
      openOnForge,
      diff: { ...controller, ...verbs },
    },
  }
}
