import type { PullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import type { ForgeItemId } from '@shared/pull-requests/item-id.ts'
import { isDiffCommentKey, listUnsentComments } from '@shared/pull-requests/unsent-comments.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { withoutUploadPlaceholders } from '@/model/pull-requests/upload-placeholders.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { createSharedTexts, type SharedTexts } from '../app/shared-texts.ts'
import { hasRemoteControlPermission } from '../mobile/remote-permissions.ts'
import { useSharedDrafts } from '../workspace/drafts/shared-drafts.ts'
import type { DraftPath } from '../workspace/drafts/workspace-drafts.ts'

type Key = [projectId: string, pullId: PullRequestId | string, ...spot: ForgeItemId[]]

/**
 * Shares unsent comments on pull requests between devices. A comment that was begun on the phone can be finished on the computer.
 */
export function createSharedComments(state: AppState): SharedTexts {
  const drafts = useSharedDrafts()
  const all = () => listUnsentComments(state.paneDrafts)
  function locate(key: string): { path: DraftPath; spot: ForgeItemId[] } {
    const [projectId, about, ...spot] = JSON.parse(key) as Key
    if (!isDiffCommentKey(key)) return { path: ['pull-request-conversation', key, 'body'], spot: [] }
    const field = spot.length > 1 ? 'composer' : 'replies'
    return { path: ['pull-request', projectId, about, 'review-input', field], spot }
  }
  function read(key: string): string {
    const draft = drafts.get('', locate(key).path)
    return (draft && listUnsentComments([draft])[key]) ?? ''
  }
  /**
   * Whether this page takes over a comment from another device. Not if it belongs to another line of code than the one written
   * here, as a pane has only one field for that.
   */
  const isShared = (key: string) => locate(key).spot.length < 2 || !!read(key)
  const texts = createSharedTexts(state, {
    all,
    read,
    write(key, text) {
      const { path, spot } = locate(key)
      const draft = drafts.get('', path)
      let value: unknown = text
      if (spot.length === 1) {
        const others = ((draft?.value ?? []) as [ForgeItemId, string][]).filter(([id]) => id !== spot[0])
        value = text ? [...others, [spot[0], text]] : others
      } else if (spot.length) value = text && { ...(draft?.value as object), body: text }
      if ((value as string | unknown[]).length === 0) return drafts.delete('', path)
      drafts.set({ paneId: '', path, value, lifetime: draft?.lifetime ?? {} })
    },
    mayShare: () => hasRemoteControlPermission(state.settings, 'allowGitMutations'),
    list: async () =>
      Object.fromEntries(
        Object.entries(await invokeBackend('list_pull_request_comment_drafts')).filter(([key]) =>
          isShared(key),
        ),
      ),
    // Text that stands for a file being uploaded is removed, because the file is only attached on this device.
    update: ({ key, text, over }) =>
      invokeBackend('update_pull_request_comment_draft', {
        key,
        text: withoutUploadPlaceholders(text),
        over: withoutUploadPlaceholders(over),
      }),
  })
  return {
    load: texts.load,
    hear(change) {
      if (isShared(change.key)) texts.hear(change)
    },
  }
}
