import type { UnclearFile, UndoChoice } from '@shared/ai/session-records.ts'
import { shallowRef } from 'vue'

/** Question whether an undo restores files in which somebody else than the agent may have written. */
export interface UndoQuestion {
  cwd: string
  threadId: string
  turnId: string
  files: readonly UnclearFile[]
  /** Null cancels the undo. */
  answer: (choices: UndoChoice[] | null) => void
}
/** The question in the open dialog. */
export const undoQuestion = shallowRef<UndoQuestion | null>(null)

export function askAboutFiles(question: Omit<UndoQuestion, 'answer'>): Promise<UndoChoice[] | null> {
  undoQuestion.value?.answer(null)
  return new Promise(done => {
    const answer: UndoQuestion['answer'] = choices => {
      undoQuestion.value = null
      done(choices)
    }
    undoQuestion.value = { ...question, answer }
  })
}
