import {
  pullRequestDiffShortcutActions,
  pullRequestPaneShortcutActions,
  pullRequestReviewShortcutActions,
  usePullRequestPaneHandles,
} from '../pull-request-handles.ts'
import { forwardVerbs, type ShortcutHandlerGroup } from './types.ts'

/** The pull request in the active pane, and the review that is written there. */
export const createPullRequestShortcutHandlers: ShortcutHandlerGroup = (_store, target) =>
  forwardVerbs(target, usePullRequestPaneHandles(), {
    ...pullRequestPaneShortcutActions,
    ...pullRequestReviewShortcutActions,
    ...pullRequestDiffShortcutActions,
  })
