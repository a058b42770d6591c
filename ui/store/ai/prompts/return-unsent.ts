import type { AiAttachment } from '@shared/ai/prompt-records.ts'
import type { ComposerDraft } from '@shared/ai/session-records.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { joinDrafts } from '@/model/ai/prompt/prompt-document.ts'
import type { SessionMarks } from '../sessions/session-marks.ts'

/** Puts a prompt that wasn't sent back into the composer of its thread. Text that was written since then comes after it. */
export function returnUnsent(
  store: { state: Pick<AppState, 'aiSessions'> } & Pick<SessionMarks, 'updateAiSessionComposer'>,
  key: string,
  { attachments, ...unsent }: Pick<ComposerDraft, 'document' | 'text'> & { attachments: AiAttachment[] },
): void {
  const session = store.state.aiSessions[key]
  store.updateAiSessionComposer(key, {
    ...(session?.composer ? joinDrafts(unsent, session.composer) : unsent),
    attachments: [...attachments, ...(session?.pendingAttachments ?? [])],
  })
}
