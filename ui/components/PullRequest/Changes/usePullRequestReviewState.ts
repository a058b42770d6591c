/*
 * Builds the state that the views of one pull request pane share, starting from the pane's
 * binding. The binding gives the project and pull request ids; these drive loading and background
 * updates, and the loaded diff in turn gives the head commit and files for the review and the
 * viewed marks. Parts are joined by getters rather than values, so they follow when the pane is
 * bound to another pull request. Call it during component setup, since it creates watchers through
 * the composables it uses.
 */
import { state } from '@/store/app/state.ts'
import { boundPullRequestId } from '@/model/pull-requests/references.ts'
import { forgeDisplayName, type ForgeFields } from '@shared/forge-refs.ts'
import type { ForgeItemId } from '@shared/pull-requests/item-id.ts'
import type { LayoutLeaf } from '@shared/workspace/layout-types.ts'
import type { PullRequestBinding, PullRequestDiffBinding } from '@shared/workspace/pane-binding-types.ts'
import { computed, type ComputedRef, type Ref, ref, shallowRef } from 'vue'
import { usePaneDataVisibility } from '@/components/Common/Panes/usePaneDataVisibility.ts'
import type { ForgeAccessNotice } from '@/model/forges/access-notice.ts'
import type { DiffFile } from '@/model/git/diff-types.ts'
import { EMPTY_FILES } from '@/model/pull-requests/review/review-anchors.ts'
import { useToastQueue } from '@/platform/backend-bridge.ts'
import { useForgeCapabilities } from '@/store/forges/useForgeCapabilities.ts'
import { type PullRequestReview, usePullRequestReview } from '../Review/usePullRequestReview.ts'
import { usePullRequestBindingForgeOrigin } from '../usePullRequestBindingForgeOrigin.ts'
import { useWorkspaceDraft } from '@/components/Common/Panes/useWorkspaceDraft.ts'
import { usePullRequestAvailabilityCopy } from './usePullRequestAvailabilityCopy.ts'
import { type PullRequestDiffData, usePullRequestDiffData } from './usePullRequestDiffData.ts'
import { usePullRequestPaneDemand } from './usePullRequestPaneDemand.ts'
import { type PullRequestViewedMarks, usePullRequestViewedMarks } from './usePullRequestViewedMarks.ts'

export interface PullRequestReviewState {
  binding: ComputedRef<PullRequestBinding | PullRequestDiffBinding | null>
  origin: ComputedRef<ForgeFields>
  forgeName: ComputedRef<string>
  data: PullRequestDiffData
  files: ComputedRef<readonly DiffFile[]>
  review: PullRequestReview
  viewedFiles: PullRequestViewedMarks
  activeThreadId: Ref<ForgeItemId | null>
  showResolved: Ref<boolean>
  availabilityCopy: ComputedRef<ForgeAccessNotice | null>
  setActiveDiffRoot: (element: HTMLElement | null) => void
}

export function usePullRequestReviewState(source: {
  pane: () => LayoutLeaf
  enabled: () => boolean
}): PullRequestReviewState {
  const { pane } = source
  // Use this value below, not `source.enabled`: it also takes the visibility of the pane into
  // account.
  const enabled = usePaneDataVisibility(source.enabled)
  // Null for a pane of another kind, which makes both ids null, so nothing is loaded or
  // registered.
  const binding = computed(() => {
    const bound = pane().binding
    return bound?.kind === 'pullRequest' || bound?.kind === 'pullRequestDiff' ? bound : null
  })
  const projectId = () => binding.value?.projectId ?? null
  const pullId = () => binding.value && boundPullRequestId(state, binding.value)
  const origin = usePullRequestBindingForgeOrigin(() => binding.value)
  const forgeName = computed(() => forgeDisplayName(origin.value))
  const { can } = useForgeCapabilities(projectId)

  const data = usePullRequestDiffData({ projectId, pullId, enabled: () => enabled.value })
  // Registers the pane only while it is enabled, and asks for these three kinds of data instead of
  // all.
  usePullRequestPaneDemand({
    projectId,
    pullId,
    active: () => enabled.value,
    families: ['detail', 'reviewThreads', 'diff'],
  })
  // Taken from the diff and not from the pull request, whose head can be newer until the diff has
  // been loaded again. Comments and marks thus belong to the commit that is on screen.
  const headSha = () => data.diff.value?.headSha ?? null
  const files = computed<readonly DiffFile[]>(() => data.diff.value?.files ?? EMPTY_FILES)
  // Shallow, because Vue shouldn't look into a DOM element. It is null until a view hands over its
  // root through `setActiveDiffRoot`.
  const diffRoot = shallowRef<HTMLElement | null>(null)

  return {
    binding,
    origin,
    forgeName,
    data,
    files,
    review: usePullRequestReview({
      pane,
      projectId,
      pullId,
      headSha,
      diffRoot: () => diffRoot.value,
      forgeName: () => forgeName.value,
      // Also true if the first requests failed, so it doesn't promise that a diff exists.
      isLoaded: () => data.initialLoadSettled.value,
    }),
    viewedFiles: usePullRequestViewedMarks({
      pane,
      headSha,
      files: () => files.value,
      keepsMarks: () => can('threads.viewedFiles'),
      // Null for a forge that can't store viewed marks, whatever was loaded.
      remote: () => (can('threads.viewedFiles') ? data.viewedFiles.value : null),
      projectId,
      pullId,
      onSyncError: description =>
        useToastQueue().add({
          // Use one toast for all files, because marking a whole folder may fail for many at once.
          id: 'viewed-mark',
          title: `Viewed mark not synced to ${forgeName.value}`,
          description,
          color: 'warning',
          icon: 'i-lucide-git-pull-request',
        }),
    }),
    activeThreadId: ref(null),
    // Whether resolved threads are shown. Stored as a draft, so that it stays when another tab is shown meanwhile.
    showResolved: useWorkspaceDraft(
      () => ['pull-request-view', 'show-resolved'],
      () => false,
    ).value,
    availabilityCopy: usePullRequestAvailabilityCopy({
      availability: () => data.availability.value,
      binding: () => binding.value,
      // A diff loaded earlier still counts as data when a later request fails.
      hasData: () => data.diff.value !== null,
      origin: () => origin.value,
    }),
    setActiveDiffRoot: element => (diffRoot.value = element),
  }
}
