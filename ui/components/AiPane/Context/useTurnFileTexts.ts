import type { ChangedFile } from '@shared/ai/session-records.ts'
import { inject } from 'vue'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { transcriptAuthorsKey } from './transcript-keys.ts'

export type FileTexts = Pick<ChangedFile, 'oldText' | 'newText'>

/** Views hold only the beginning of what changed much; this reads all of it, where it can still be told. */
export function useTurnFileTexts(): (
  turnId: string,
  path: string,
  /** Where it isn't the thread around. */
  threadId?: string,
) => Promise<FileTexts | null> {
  const around = inject(transcriptAuthorsKey, null)
  return async (turnId, path, threadId = around?.session?.threadId) =>
    threadId ? invokeBackend('get_turn_file_texts', { threadId, turnId, path }).catch(() => null) : null
}
