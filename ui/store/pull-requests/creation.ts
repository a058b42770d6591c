import { toErrorMessage } from '@shared/errors.ts'
import type {
  BranchMergePreview,
  CreatedPullRequest,
  PullRequestCreateDraft,
} from '@shared/pull-requests/creation.ts'
import { markRaw } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { defaultPullRequestCreateState } from '@/model/pull-requests/state.ts'
import { hasBackend, invokeBackend } from '@/platform/backend-bridge.ts'
import { recordError } from '../app/app-log.ts'
import type { ProjectEnvs } from '../workspace/base/project-envs.ts'
import type { ProjectResolvers } from '../workspace/base/project-resolvers.ts'

type OfBranches<T> = (cwd: string, base: string, head: string) => T

export interface PullRequestCreateOperations {
  /**
   * Opens the dialog for a new pull request. Without `cwd`, it is for the worktree or folder in which the active tab shows the
   * project.
   */
  openPullRequestCreate: (projectId: string, cwd?: string | null) => void
  closePullRequestCreate: () => void
  /** Adds the people whom the forge finds by a part of their name. It may have more than fit into the list. */
  searchPullRequestReviewers: (text: string) => Promise<void>
  /** Loads proposed values for the dialog. Without `head`, they are for the branch that is checked out. */
  loadPullRequestCreateDefaults: (head?: string) => Promise<void>
  loadPullRequestCreatePreview: OfBranches<Promise<BranchMergePreview | null>>
  /** Loads the preview again, because there may be new commits. The old preview stays visible meanwhile. */
  refreshPullRequestCreatePreview: OfBranches<Promise<BranchMergePreview | null>>
  getPullRequestCreatePreview: OfBranches<BranchMergePreview | null>
  isPullRequestCreatePreviewLoading: OfBranches<boolean>
  createPullRequest: (cwd: string, draft: PullRequestCreateDraft) => Promise<CreatedPullRequest>
}

export type PullRequestCreationStore = Pick<ProjectResolvers, 'getProjectById'> &
  Pick<ProjectEnvs, 'getActiveEnvId' | 'getProjectEnvs'>

const keyOf: OfBranches<string> = (...of) => of.join('\u001F')

export function createPullRequestCreation(
  state: AppState,
  { getActiveEnvId, getProjectById, getProjectEnvs }: PullRequestCreationStore,
): PullRequestCreateOperations {
  const { pullRequests } = state
  const flights = new Map<string, Promise<BranchMergePreview | null>>()

  function reset(): void {
    flights.clear()
    pullRequests.createModal = defaultPullRequestCreateState()
  }
  async function loadDefaults(head = ''): Promise<void> {
    const modal = pullRequests.createModal
    const { cwd } = modal
    if (!cwd || !hasBackend()) return
    // The user may choose another branch before the reply arrives. Only the reply for the last choice is used.
    const isCurrent = () => pullRequests.createModal === modal && wantedHead === head
    wantedHead = head
    modal.loadingDefaults = true
    modal.defaultsError = null
    try {
      const defaults = await invokeBackend('get_pull_request_form_defaults', { cwd, head })
      if (!isCurrent()) return
      modal.defaults = defaults
      if (!defaults) modal.defaultsError = 'This project has no remote at a code forge that Orvo knows.'
    } catch (error) {
      if (!isCurrent()) return
      // If the dialog already has proposed values, it remains usable, and the error is shown elsewhere.
      if (!modal.defaults) modal.defaultsError = toErrorMessage(error)
      recordError(state, 'git', error, { silent: !modal.defaults })
    } finally {
      if (isCurrent()) modal.loadingDefaults = false
    }
  }
  let wantedHead = ''
  async function loadReviewers(text?: string): Promise<void> {
    const modal = pullRequests.createModal
    if (!modal.cwd || !hasBackend()) return
    const payload = { cwd: modal.cwd, text }
    const found =
      (await invokeBackend('list_pull_request_reviewer_candidates', payload).catch(() => null)) ?? []
    const known = (text && modal.reviewerCandidates) || []
    modal.reviewerCandidates = [
      ...known,
      ...found.filter(({ login }) => known.every(other => other.login !== login)),
    ]
  }

  async function readPreview(
    [cwd, base, head]: Parameters<OfBranches<unknown>>,
    isAnew = false,
  ): Promise<BranchMergePreview | null> {
    if (!cwd.trim() || !base.trim() || !head.trim() || !hasBackend()) return null
    const modal = pullRequests.createModal
    const key = keyOf(cwd, base, head)
    const known = modal.previewsByKey[key]
    if (known !== undefined && !isAnew) return known
    const read = async () => {
      if (!known) modal.loadingPreviewKeys.add(key)
      const preview = await invokeBackend('get_git_branch_merge_preview', { cwd, base, head }).catch(
        error => {
          console.warn('[pull-request-create] preview failed', error)
          return null
        },
      )
      // Another request was started meanwhile. Only that one stores its result.
      if (flights.get(key) !== flight) return preview
      modal.previewsByKey[key] = preview && markRaw(preview)
      modal.loadingPreviewKeys.delete(key)
      flights.delete(key)
      return preview
    }
    const flight: Promise<BranchMergePreview | null> = (!isAnew && flights.get(key)) || read()
    flights.set(key, flight)
    return await flight
  }

  return {
    openPullRequestCreate(projectId, cwd) {
      const project = getProjectById(projectId)
      if (!project) return
      reset()
      const envId = getActiveEnvId(state.activeTabId, projectId)
      const shown = getProjectEnvs(projectId).find(({ id }) => id === envId)?.rootPath
      const folder = cwd?.trim() || shown || project.path
      Object.assign(pullRequests.createModal, { open: true, projectId, cwd: folder })
      void loadDefaults()
      void loadReviewers()
    },
    closePullRequestCreate: reset,
    searchPullRequestReviewers: loadReviewers,
    loadPullRequestCreateDefaults: loadDefaults,
    loadPullRequestCreatePreview: (...of) => readPreview(of),
    refreshPullRequestCreatePreview: (...of) => readPreview(of, true),
    getPullRequestCreatePreview: (...of) => pullRequests.createModal.previewsByKey[keyOf(...of)] ?? null,
    isPullRequestCreatePreviewLoading: (...of) =>
      pullRequests.createModal.loadingPreviewKeys.has(keyOf(...of)),
    async createPullRequest(cwd, draft) {
      if (!hasBackend()) throw new Error('The backend is not available.')
      const modal = pullRequests.createModal
      modal.submitting = true
      try {
        return await invokeBackend('create_pull_request', { cwd, draft })
      } finally {
        modal.submitting = false
      }
    },
  }
}
