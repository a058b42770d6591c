/*
 * Carries out the actions of a comment's menu and finds out which thread and comment an element
 * belongs to. Editing, replying and similar actions go to the given handlers, while opening a page
 * and copying are done here.
 */
import type { ForgeItemId } from '@shared/pull-requests/item-id.ts'
import type { CommentTarget } from '@shared/pull-requests/reactions.ts'
import { coerceNumericId } from '@/model/app/lists.ts'
import type { ThreadMenuAction } from '@/model/pull-requests/review/thread-actions.ts'
import { copyText } from '@/platform/clipboard.ts'
import { openForgePage } from '@/store/forges/open-forge-page.ts'

/** Handlers for a comment's menu. `reply`, `setResolved` and `sendToAi` exist only for comments in threads. */
export interface ThreadMenuHandlers {
  reply?: (threadId: ForgeItemId) => unknown
  setResolved?: (threadId: ForgeItemId, nodeId: string, resolved: boolean) => unknown
  sendToAi?: (threadId: ForgeItemId) => unknown
  edit: (target: CommentTarget) => unknown
  remove: (target: CommentTarget) => unknown
}
/**
 * The keys are the action types that reach the default branch, so a new copy action needs an entry
 * here.
 */
const COPIED = { copyLink: 'link', copyPath: 'path', copyMarkdown: 'Markdown' } as const

export function createThreadMenuActionRunner(
  handlers: ThreadMenuHandlers,
): (action: ThreadMenuAction) => unknown {
  return action => {
    switch (action.type) {
      case 'reply':
        // Without this optional handler, the action does nothing and returns undefined.
        return handlers.reply?.(action.threadId)
      case 'setResolved':
        return handlers.setResolved?.(action.threadId, action.nodeId, action.resolved)
      case 'sendToAi':
        return handlers.sendToAi?.(action.threadId)
      case 'edit':
        return handlers.edit(action.target)
      case 'delete':
        return handlers.remove(action.target)
      case 'openOnForge':
        return openForgePage(action.url)
      default: {
        const what = COPIED[action.type]
        // For `copyLink` this gives "Link copied", and the failure title is "Could not copy the
        // link".
        const successTitle = `${what[0]!.toUpperCase()}${what.slice(1)} copied`
        return copyText(action.text, { successTitle, failureTitle: `Could not copy the ${what}` })
      }
    }
  }
}

export function readPullRequestThreadContext(
  element: Element | null,
): { threadId: ForgeItemId; commentId: ForgeItemId | null } | null {
  // `closest` begins at the element itself and then goes up. The thread and the comment are looked
  // up separately, so their attributes may be on different ancestors.
  const read = (name: string) =>
    coerceNumericId(element?.closest(`[data-context-pr-${name}]`)?.getAttribute(`data-context-pr-${name}`))
  const threadId = read('thread')
  // A comment outside a thread gives null, whereas a thread without a comment is still returned.
  return threadId === null ? null : { threadId, commentId: read('comment') }
}
