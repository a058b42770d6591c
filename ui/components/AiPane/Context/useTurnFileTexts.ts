import type { ChangedFile } from '@shared/ai/session-records.ts'
import { inject } from 'vue'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { transcriptAuthorsKey } from './transcript-keys.ts'

export type FileTexts = Pick<ChangedFile, 'oldText' | 'newText'>

/** Reads the full texts of a changed file, as sessions contain only the beginning of large ones. Null if they are unknown. */
export function useTurnFileTexts(): (
  turnId: string,
  path: string,
  /** Thread of the turn. By default the one whose transcript contains the component. */
  threadId?: string,
) => Promise<FileTexts | null> {
  const around = inject(transcriptAuthorsKey, null)
  return async (turnId, path, threadId = around?.session?.threadId) =>
    threadId ? invokeBackend('get_turn_file_texts', { threadId, turnId, path }).catch(() => null) : null
}
