import {
  pullRequestDiffShortcutActions,
  pullRequestPaneShortcutActions,
  pullRequestReviewShortcutActions,
  usePullRequestPaneHandles,
} from '../pull-request-handles.ts'
import { forwardVerbs, type ShortcutHandlerGroup } from './types.ts'

export const createPullRequestShortcutHandlers: ShortcutHandlerGroup = (_store, target) =>
  forwardVerbs(target, usePullRequestPaneHandles(), {
    ...pullRequestPaneShortcutActions,
    ...pullRequestReviewShortcutActions,
    ...pullRequestDiffShortcutActions,
  })
