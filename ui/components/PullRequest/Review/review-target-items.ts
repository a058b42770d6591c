/*
 * Builds the context menu for an element of a review: the viewed toggle on a file header, or the
 * thread actions on a comment. The helpers are set up once, and the returned function then serves
 * any number of elements. It reads the files, threads and viewer anew for each one, so the menu
 * matches the current state. An empty list means that there is nothing to offer.
 */
import type { DropdownMenuItem } from '@nuxt/ui'
import type { ForgeItemId } from '@shared/pull-requests/item-id.ts'
import type { ReviewThread } from '@shared/pull-requests/reviews.ts'
import { useMenuItems } from '@/components/Common/Keyboard/useMenuItems.ts'
import { readDiffContextTarget } from '@/components/Git/Diff/diff-context-target.ts'
import { viewedMenuItem } from '@/components/Git/DiffPanes/viewed-menu-item.ts'
import type { DiffFile, DiffFileEntry } from '@/model/git/diff-types.ts'
import { buildThreadActionTarget, buildThreadMenuItems } from '@/model/pull-requests/review/thread-actions.ts'
import {
  createThreadMenuActionRunner,
  readPullRequestThreadContext,
  type ThreadMenuHandlers,
} from '../Threads/thread-menu-actions.ts'
import { usePullRequestForgeCapabilities, usePullRequestForgeName } from '../view-context.ts'

export function createReviewTargetItemsResolver(source: {
  handlers: ThreadMenuHandlers
  activeThreadId: () => ForgeItemId | null
  entries: () => readonly DiffFileEntry[]
  isViewed: (path: string) => boolean
  onToggleViewed: (file: DiffFile) => unknown
  threads: () => readonly ReviewThread[]
  viewerLogin: () => string | null
}): (element: Element) => DropdownMenuItem[][] {
  const { can } = usePullRequestForgeCapabilities()
  const forgeName = usePullRequestForgeName()
  const toItems = useMenuItems()
  const run = createThreadMenuActionRunner(source.handlers)

  return element => {
    const target = readDiffContextTarget(element)
    // File headers are handled first and always return here, so they never reach the thread
    // lookup.
    if (target?.kind === 'fileHeader') {
      const file = source.entries().find(({ key }) => key === target.fileKey)?.file
      if (!file || !can('threads.viewedFiles')) return []
      return [[viewedMenuItem(source.isViewed(file.path), () => void source.onToggleViewed(file))]]
    }
    const place = readPullRequestThreadContext(element)
    // Outside a thread, place is null. A thread that has left the list isn't found either, and
    // both cases end in an empty menu.
    const thread = place && source.threads().find(({ id }) => id === place.threadId)
    // If text is selected, the menu is about the selection and not about the thread.
    if (!thread || !getSelection()?.isCollapsed) return []
    // The comment comes from the element, so the actions can concern that one comment as well as
    // its thread.
    const groups = buildThreadMenuItems(
      buildThreadActionTarget(thread, place.commentId, source.viewerLogin()),
      { isActive: source.activeThreadId() === thread.id, forgeName: forgeName.value, can },
    )
    return toItems(groups, run)
  }
}
