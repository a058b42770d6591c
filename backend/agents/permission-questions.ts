import type { AskUserQuestion, QuestionAnswers } from '@shared/ai/session-records.ts'
import { z } from 'zod'

const Asked = z.object({
  questions: z
    .array(
      z.object({
        question: z.string(),
        header: z.string().optional(),
        multiSelect: z.boolean().optional(),
        options: z.array(z.object({ label: z.string(), description: z.string().optional() })),
      }),
    )
    .min(1),
})
const otherKey = (index: number) => `${index}-other`

/**
 * Finds the questions in a request for permission. Qwen Code asks them that way, and takes the answers together with the
 * permission.
 */
export function questionsIn(rawInput: unknown): AskUserQuestion[] {
  const { data } = Asked.safeParse(rawInput)
  return (data?.questions ?? []).flatMap(({ multiSelect, ...question }, index) => [
    { ...question, id: `${index}`, type: multiSelect ? 'multi-select' : 'single-select', multiSelect },
    { id: otherKey(index), question: 'Other', type: 'text', required: false, customAnswerFor: `${index}` },
  ])
}

/** Returns the answers as Qwen Code reads them: a text for each question, by its position. */
export function toPermissionAnswers(answers: QuestionAnswers): Record<string, string> {
  const indices = Object.keys(answers).map(key => Number.parseInt(key, 10))
  return Object.fromEntries(
    [...new Set(indices)].flatMap(index => {
      const given = [answers[index], answers[otherKey(index)]].flat().filter(Boolean)
      return given.length ? [[index, given.join(', ')]] : []
    }),
  )
}
