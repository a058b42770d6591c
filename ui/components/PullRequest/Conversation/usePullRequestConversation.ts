/*
 * Assembles what the conversation view of one pull request needs: its data, toolbar, writing,
 * comment actions and texts derived from them. The pane's binding is the source of the ids, and
 * they are passed on as getters, so the parts follow when the pane is bound to another pull
 * request. Data is set up first because write reads the commits from it, and the toolbar then
 * needs both. Timeline entries, viewer and reviewers are computed from the loaded data and need no
 * loading of their own.
 */
import { boundPullRequestId } from '@/model/pull-requests/references.ts'
import { isDefaultForgeRef } from '@shared/forge-refs.ts'
import type { PullRequestTimelineItem } from '@shared/pull-requests/records.ts'
import type { LayoutLeaf } from '@shared/workspace/layout-types.ts'
import type { PullRequestBinding, PullRequestDiffBinding } from '@shared/workspace/pane-binding-types.ts'
import { computed, type ComputedRef } from 'vue'
import type { ForgeAccessNotice } from '@/model/forges/access-notice.ts'
import { deriveReviewerStates, type PullRequestReviewerState } from '@/model/pull-requests/reviewers.ts'
import { isSameLogin } from '@/model/pull-requests/review/thread-texts.ts'
import { EMPTY_TIMELINE } from '@/model/pull-requests/timeline.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { type PullRequestToolbar, usePullRequestToolbar } from '../Actions/usePullRequestToolbar.ts'
import { type PullRequestWrite, usePullRequestWrite } from '../Actions/usePullRequestWrite.ts'
import { usePullRequestAvailabilityCopy } from '../Changes/usePullRequestAvailabilityCopy.ts'
import type { PullRequestReviewState } from '../Changes/usePullRequestReviewState.ts'
import {
  type PullRequestCommentActions,
  usePullRequestCommentActions,
} from '../Threads/usePullRequestCommentActions.ts'
import { usePullRequestBindingForgeOrigin } from '../usePullRequestBindingForgeOrigin.ts'
import {
  type PullRequestConversationData,
  usePullRequestConversationData,
} from './usePullRequestConversationData.ts'

export interface PullRequestConversation {
  /**
   * Null while the pane shows something other than a pull request or its diff.
   */
  binding: ComputedRef<PullRequestBinding | PullRequestDiffBinding | null>
  data: PullRequestConversationData
  toolbar: PullRequestToolbar
  write: PullRequestWrite
  comments: PullRequestCommentActions
  availabilityCopy: ComputedRef<ForgeAccessNotice | null>
  viewerLogin: ComputedRef<string | null>
  /**
   * Null if the known picture belongs to another login than viewerLogin.
   */
  viewerAvatarUrl: ComputedRef<string | null>
  timelineEntries: ComputedRef<readonly PullRequestTimelineItem[]>
  reviewers: ComputedRef<PullRequestReviewerState[]>
  conversationId: ComputedRef<string>
}

export function usePullRequestConversation(source: {
  pane: () => LayoutLeaf
  session: PullRequestReviewState
  active: () => boolean
  focusComposer: () => boolean
}): PullRequestConversation {
  const { active, focusComposer, pane, session } = source
  const { state } = useVelmora()
  const binding = computed(() => {
    const bound = pane().binding
    return bound?.kind === 'pullRequest' || bound?.kind === 'pullRequestDiff' ? bound : null
  })
  const projectId = () => binding.value?.projectId ?? null
  // Without a binding this is null, and so is projectId. Both are read at each call and must not
  // be stored by the parts that get them.
  const pullId = () => binding.value && boundPullRequestId(state, binding.value)
  const origin = usePullRequestBindingForgeOrigin(() => binding.value)

  const data = usePullRequestConversationData({ projectId, pullId, active })
  const write = usePullRequestWrite({
    projectId,
    pullId,
    commits: () => data.commits.value,
    shortcutChips: () => true,
  })
  // Uses one shared empty list until the timeline is loaded, so that dependents don't get a new
  // array each time.
  const timelineEntries = computed(() => data.timeline.value?.entries ?? EMPTY_TIMELINE)
  // The login in the timeline wins, and the GitHub account only fills in on the default forge. The
  // picture is used only if both logins match: with 'ann' in the timeline and 'bob' as the
  // account, the result is 'ann' without a picture.
  const viewer = computed(() => {
    const github = isDefaultForgeRef(origin.value) ? state.git.clonePicker.githubAuthStatus : null
    const login = data.timeline.value?.viewerLogin ?? github?.login ?? null
    return { login, avatarUrl: isSameLogin(github?.login, login) ? (github?.avatarUrl ?? null) : null }
  })

  return {
    binding,
    data,
    write,
    toolbar: usePullRequestToolbar({
      paneId: () => pane().id,
      binding: () => binding.value,
      pullRequest: () => data.pullRequest.value,
      write,
      session,
      refresh: data.refresh,
      focusComposer,
    }),
    comments: usePullRequestCommentActions({ projectId, pullId }),
    availabilityCopy: usePullRequestAvailabilityCopy({
      availability: () => data.availability.value,
      binding: () => binding.value,
      hasData: () => data.pullRequest.value !== null,
      origin: () => origin.value,
    }),
    viewerLogin: computed(() => viewer.value.login),
    viewerAvatarUrl: computed(() => viewer.value.avatarUrl),
    timelineEntries,
    reviewers: computed(() => {
      const detail = data.pullRequest.value
      // Needs the detail for the requested reviewers and the author, so the list stays empty until
      // then, even if the timeline has arrived. Later timeline entries update it.
      return detail
        ? deriveReviewerStates(detail.requestedReviewers, timelineEntries.value, detail.summary.authorLogin)
        : []
    }),
    conversationId: computed(() => {
      const bound = binding.value
      // Depends only on project, repository and number, so switching between the pull request and
      // its diff keeps the id. JSON keeps the parts apart, as in ["p","ann/shop",7].
      return bound ? JSON.stringify([bound.projectId, bound.repoFullName, bound.number]) : ''
    }),
  }
}
