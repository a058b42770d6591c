import { pluralizeCount } from '@shared/count-text.ts'
import type { UndoChoice, UndoneFiles } from '@shared/ai/session-records.ts'
import { fileChangeDisplayPath } from '@/model/ai/transcript/file-changes.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'
import type { ShowUndoToast } from '../../app/undo-toasts.ts'
import type { AiContext } from '../ai-context.ts'
import { askAboutFiles } from './undo-dialog.ts'

/** Id of the toast that offers to redo undone changes. The toast is removed once the changes are redone. */
export const undoneChangesToast = (turnId: string): string => `changes-undone:${turnId}`

interface Turn {
  state: AiContext['state']
  key: string
  turnId: string
  showUndoToast: ShowUndoToast
}

function tellUndone({ state, key, turnId, showUndoToast }: Turn, { left, restored }: UndoneFiles): void {
  const session = state.aiSessions[key]
  const isUndone = session?.turns.find(({ id }) => id === turnId)?.fileChanges?.reverted
  // The second press of a double click has nothing left to undo.
  if (!session || (isUndone && !restored)) return
  const { cwd, threadId } = session
  const names = left.map(path => fileChangeDisplayPath(path, cwd)).join(', ')
  const rest = names && `Left as ${left.length > 1 ? 'they are' : 'it is'}: ${names}`
  if (!restored) return void useToastQueue().add({ title: 'Nothing was undone', description: rest })
  session.turns = session.turns.map(turn =>
    turn.id === turnId && turn.fileChanges
      ? { ...turn, fileChanges: { ...turn.fileChanges, reverted: true } }
      : turn,
  )
  showUndoToast({
    id: undoneChangesToast(turnId),
    title: 'Changes undone',
    description: `${pluralizeCount(restored, 'file')} as before the turn. ${rest}`.trim(),
    undo: () => invokeBackend('redo_turn_files', { threadId, turnId }),
  })
}

/** Undoes the file changes of a turn. Asks first about files in which somebody else than the agent may have written. */
export async function undoTurn(turn: Turn): Promise<void> {
  const { state, key, turnId } = turn
  const session = state.aiSessions[key]
  const changes = session?.turns.find(({ id }) => id === turnId)?.fileChanges
  if (!session || !changes || changes.reverted) return
  const { cwd, threadId } = session
  const choices: UndoChoice[] = []
  const revert = () => invokeBackend('revert_turn_files', { cwd, threadId, turnId, choices })
  let undone = await revert()
  // Repeated, because a file may change while the question is open.
  while (undone.unclear.length) {
    const { otherBranch, unclear } = undone
    const chosen = await askAboutFiles({ cwd, threadId, turnId, files: unclear, otherBranch })
    if (!chosen) return
    choices.push(...chosen)
    undone = await revert()
  }
  tellUndone(turn, undone)
}
