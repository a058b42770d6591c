import { DEFAULT_FORGE_REF, type ForgeFields, isSameForge } from '@shared/forge-refs.ts'
import type { AppState } from '@/model/app/app-state.ts'

/** What is kept by project, by list or by pull request: under the project's id, or with it before the last ":" or "#". */
const KEPT = [
  'listsByKey',
  'detailsByKey',
  'timelinesByKey',
  'commitsByKey',
  'checksByKey',
  'diffsByKey',
  'diffErrorsByKey',
  'reviewThreadsByKey',
  'viewedFilesByKey',
  'actionsByKey',
  'metadataOptionsByProjectId',
  'signalsByProjectId',
  'availabilityByKey',
  'loadingListKeys',
  'loadingDetailKeys',
  'loadingTimelineKeys',
  'loadingCommitsKeys',
  'loadingChecksKeys',
  'loadingDiffKeys',
  'loadingReviewThreadKeys',
  'pendingActionKeys',
]

const before = (key: string, mark: string) => key.slice(0, Math.max(0, key.lastIndexOf(mark)))

/** Drops what an account could see that is gone; without a forge, of all of them. */
export function forgetForgePullRequests(state: AppState, origin?: ForgeFields): void {
  const { forgeRepoByProjectId } = state.pullRequests
  const ids = new Set(
    state.data.projects
      .map(({ id }) => id)
      // A project that isn't known to be elsewhere counts as one on the default forge.
      .filter(id => !origin || isSameForge(forgeRepoByProjectId[id] ?? DEFAULT_FORGE_REF, origin)),
  )
  const isOfThem = (key: string) =>
    !origin || ids.has(key) || ids.has(before(key, ':')) || ids.has(before(key, '#'))
  for (const [name, kept] of Object.entries(state.pullRequests)) {
    if (!KEPT.includes(name)) continue
    if (kept instanceof Set) {
      for (const key of kept as Set<string>) if (isOfThem(key)) kept.delete(key)
    } else for (const key of Object.keys(kept as object)) if (isOfThem(key)) Reflect.deleteProperty(kept, key)
  }
}
