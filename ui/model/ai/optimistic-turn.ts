import type { AiMode } from '@shared/ai-modes.ts'
import type { AiAttachment, PromptDisplaySegment } from '@shared/ai/prompt-records.ts'
import type { AiSessionStatus, AiTurn } from '@shared/ai/session-records.ts'
import { turnDisplayText } from './ui-message.ts'

/** A prompt that was just sent: shown until the backend's turns hold it. */
export interface OptimisticSubmittedTurn {
  userTurnId: string
  assistantTurnId: string
  displayText: string
  displaySegments?: PromptDisplaySegment[]
  attachments: AiAttachment[]
  mode: AiMode
  submittedAtMs: number
  turnCountBeforeSubmit: number
  /** What the backend last told; the page shows "submitted" over it. */
  backendStatus?: AiSessionStatus
}

export function submittedTurnArrived(sent: OptimisticSubmittedTurn, turns: readonly AiTurn[]): boolean {
  return turns.some((turn, index) => {
    if (turn.id === sent.assistantTurnId || turn.id === sent.userTurnId) return true
    if (turn.role !== 'user' || index < sent.turnCountBeforeSubmit) return false
    return turn.submittedAtMs === undefined
      ? turnDisplayText(turn) === sent.displayText
      : turn.submittedAtMs === sent.submittedAtMs
  })
}
