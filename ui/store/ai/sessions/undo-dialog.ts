import type { UndoChoice, UndoneFiles } from '@shared/ai/session-records.ts'
import { shallowRef } from 'vue'

/** Dialog that asks whether an undo restores files in which somebody else than the agent may have written. */
export interface UndoDialog extends Pick<UndoneFiles, 'otherBranch'> {
  cwd: string
  threadId: string
  turnId: string
  files: UndoneFiles['unclear']
  /** Null cancels the undo. */
  answer: (choices: UndoChoice[] | null) => void
}
/** The open dialog. */
export const undoDialog = shallowRef<UndoDialog | null>(null)

export function askAboutFiles(about: Omit<UndoDialog, 'answer'>): Promise<UndoChoice[] | null> {
  undoDialog.value?.answer(null)
  return new Promise(done => {
    const answer: UndoDialog['answer'] = choices => {
      undoDialog.value = null
      done(choices)
    }
    undoDialog.value = { ...about, answer }
  })
}
