import {
  pullRequestDiffShortcutActions,
  pullRequestPaneShortcutActions,
  pullRequestReviewShortcutActions,
  usePullRequestPaneHandles,
} from '../pull-request-handles.ts'
import { forwardVerbs, type ShortcutHandlerGroup } from './types.ts'

/** Commands for the pull request in the active pane, its diff and its review. */
export const createPullRequestShortcutHandlers: ShortcutHandlerGroup = (_store, target) =>
  forwardVerbs(target, usePullRequestPaneHandles(), {
    ...pullRequestPaneShortcutActions,
    ...pullRequestReviewShortcutActions,
    ...pullRequestDiffShortcutActions,
  })
