import type { EventPayload } from '@shared/contract/index.ts'
import { watch } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { joinWritten } from '@/model/app/texts/unsent-text.ts'
import { writeCommitMessageDraft } from '@/model/git/state.ts'
import { hasBackend, invokeBackend } from '@/platform/backend-bridge.ts'
import { hasRemoteControlPermission } from '../mobile/remote-permissions.ts'

export interface SharedCommitMessages {
  loadMessages: () => Promise<void>
  hearMessage: (change: EventPayload<'git:commit-message-draft'>) => void
}

/** Keeps the messages for next commits the same on the computer and its phones; what two wrote at once stays both. */
export function createSharedCommitMessages(state: AppState): SharedCommitMessages {
  /** What the backend holds, as far as this page has heard. */
  const held = new Map<string, string>()
  const saving = new Set<string>()
  const read = (key: string) => state.git.commitMessageDrafts[key] ?? ''
  const heldAt = (key: string) => held.get(key) ?? ''

  function take(key: string, stands: string): void {
    const [written, before] = [read(key), heldAt(key)]
    if (stands === before) return
    held.set(key, stands)
    writeCommitMessageDraft(state.git, key, written === before ? stands : joinWritten(stands, written))
  }
  async function save(key: string): Promise<void> {
    const [text, over] = [read(key), heldAt(key)]
    if (text === over || saving.has(key) || !hasBackend()) return
    if (!hasRemoteControlPermission(state.settings, 'allowGitMutations')) return
    saving.add(key)
    try {
      const stands = await invokeBackend('update_git_commit_message_draft', { key, text, over })
      if (stands === null) held.set(key, text)
      else take(key, stands)
    } catch (error) {
      // The page keeps it, and tells it again with the next letter or when the backend is back.
      console.warn('[git] sharing a commit message failed:', error)
      return
    } finally {
      saving.delete(key)
    }
    await save(key)
  }
  const keys = () => new Set([...held.keys(), ...Object.keys(state.git.commitMessageDrafts)])
  const saveAll = () => keys().forEach(key => void save(key))

  watch(
    () => state.ready,
    () => {
      held.clear()
      for (const [key, text] of Object.entries(state.git.commitMessageDrafts)) held.set(key, text)
    },
    { flush: 'sync' },
  )
  watch(() => state.ready && { ...state.git.commitMessageDrafts }, saveAll)

  return {
    async loadMessages() {
      const stored = await invokeBackend('list_git_commit_message_drafts')
      // An answer that is still on its way says what became of the others.
      for (const key of new Set([...keys(), ...Object.keys(stored)]))
        if (!saving.has(key)) take(key, stored[key] ?? '')
      saveAll()
    },
    hearMessage({ key, text }) {
      if (state.ready && !saving.has(key)) take(key, text)
    },
  }
}
