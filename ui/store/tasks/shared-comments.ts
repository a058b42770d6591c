/*
 * Connects the drafts of new task comments to the general mechanism for shared texts. That
 * mechanism knows a text by a string key, while drafts are stored under a path, so the helpers
 * convert between the two. Loading needs the permission to read tasks, and sharing needs the one
 * to write them.
 */
import type { AppState } from '@/model/app/app-state.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { createSharedTexts, type SharedTexts } from '../app/shared-texts.ts'
import { hasRemoteControlPermission } from '../mobile/remote-permissions.ts'
import { useSharedDrafts } from '../workspace/drafts/shared-drafts.ts'
import type { DraftPath } from '../workspace/drafts/workspace-drafts.ts'

const FIELD = ['new-comment', 'body']
/**
 * Must stay the inverse of `pathOf`: the path ['task', 't1', 'p1', 'new-comment', 'body'] gives
 * the key ["t1","p1"] as JSON, and back.
 */
const keyOf = ([, taskId, projectId]: DraftPath) => JSON.stringify([taskId, projectId])
const pathOf = (key: string): DraftPath => ['task', ...(JSON.parse(key) as string[]), ...FIELD]
const isComment = ([kind, , , ...field]: DraftPath) => kind === 'task' && field.join() === FIELD.join()

/** Shares unsent comments on tasks between devices. A comment that was begun on the phone can be finished on the computer. */
export function createSharedComments(state: AppState): SharedTexts {
  const drafts = useSharedDrafts()
  const { load, hear } = createSharedTexts(state, {
    all: () =>
      Object.fromEntries(
        state.paneDrafts
          .filter(({ path }) => isComment(path))
          .map(({ path, value }) => [keyOf(path), value as string]),
      ),
    read: key => (drafts.get('', pathOf(key))?.value as string | undefined) ?? '',
    write(key, value) {
      const path = pathOf(key)
      // An empty text removes the draft. Otherwise, the lifetime of an existing draft is kept.
      if (!value) return drafts.delete('', path)
      drafts.set({ paneId: '', path, value, lifetime: drafts.get('', path)?.lifetime ?? {} })
    },
    mayShare: () => hasRemoteControlPermission(state.settings, 'allowTaskWrite'),
    list: () => invokeBackend('list_task_comment_drafts'),
    update: change => invokeBackend('update_task_comment_draft', change),
  })
  return {
    load: async () => {
      if (hasRemoteControlPermission(state.settings, 'allowTaskRead')) await load()
    },
    hear,
  }
}
