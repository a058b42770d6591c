import type { UnclearFile, UndoChoice } from '@shared/ai/session-records.ts'
import { shallowRef } from 'vue'

/** Asks what an undo does with files in which others than the agent may have written. */
export interface UndoQuestion {
  cwd: string
  threadId: string
  turnId: string
  files: readonly UnclearFile[]
  /** Null cancels the undo. */
  answer: (choices: UndoChoice[] | null) => void
}
/** The question that the dialog shows. */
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
