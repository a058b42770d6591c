/*
 * Carries out the action chosen for a library artifact and keeps the message of the latest failure
 * in one ref. `run` hands over to `act`, which picks the matching call, and a rejection ends up in
 * `error` instead of reaching the caller. Deletion first waits for a confirmation.
 */
import { toErrorMessage } from '@shared/errors.ts'
import { type Ref, ref } from 'vue'
import type { ArtifactAction } from '@/model/library/artifact-menus.ts'
import { copyText } from '@/platform/clipboard.ts'
import { askConfirmation } from '@/store/app/confirmation.ts'
import {
  deleteLibraryArtifact,
  moveLibraryArtifact,
  revealArtifactFolder,
} from '@/store/library/library-artifacts.ts'
import { useVelmora } from '@/store/useVelmora.ts'

export async function askToDeleteArtifact(title: string): Promise<boolean> {
  const answer = await askConfirmation({
    title: `Delete "${title}"?`,
    description: 'This permanently deletes the artifact and its files.',
    confirmLabel: 'Delete',
    confirmColor: 'error',
  })
  return answer === true
}

export function useLibraryArtifactActions(): {
  error: Ref<string | null>
  run: (artifact: { id: string; title: string }, action: ArtifactAction) => Promise<void>
} {
  const store = useVelmora()
  const error = ref<string | null>(null)
  async function act({ id, title }: { id: string; title: string }, action: ArtifactAction): Promise<unknown> {
    switch (action.type) {
      case 'open':
        return store.openArtifact(id, title)
      case 'revealFolder':
        return revealArtifactFolder(id)
      case 'copyId':
        return copyText(id)
      case 'delete':
        // A declined deletion gives false without throwing, so `run` counts it as a success and
        // clears an earlier error.
        return (await askToDeleteArtifact(title)) && deleteLibraryArtifact(id)
      case 'move':
        return moveLibraryArtifact(id, action.projectId)
    }
  }
  return {
    error,
    async run(artifact, action) {
      try {
        await act(artifact, action)
        // Cleared only after success, so an earlier message stays visible while the next action is
        // still running.
        error.value = null
      } catch (failure) {
        error.value = toErrorMessage(failure)
      }
    },
  }
}
