import {
  askUserOptionValue,
  isBlankAnswer,
  pendingQuestionKey,
  questionFieldType,
  questionKey,
} from '@shared/ai/questions.ts'
import type {
  AskUserQuestion,
  PendingQuestion,
  QuestionAnswer,
  QuestionAnswers,
} from '@shared/ai/session-records.ts'

/** A question of the form and, if there is one, the free-text field that belongs to it. */
export interface AskUserRow {
  request: PendingQuestion
  question: AskUserQuestion
  custom: AskUserQuestion | null
}
export const questionAnswerKey = (requestId: string, question: AskUserQuestion): string =>
  `${requestId}\0${questionKey(question)}`

export const listAskUserRows = (requests: readonly PendingQuestion[]): AskUserRow[] =>
  requests.flatMap(request =>
    request.questions
      .filter(({ customAnswerFor }) => !customAnswerFor)
      .map(question => ({
        request,
        question,
        custom:
          request.questions.find(({ customAnswerFor }) => customAnswerFor === questionKey(question)) ?? null,
      })),
  )

const isNumeric = (type: string) => type === 'number' || type === 'integer'

/**
 * The error message; null when the answer is valid. The caller runs the pattern with a time limit: a question's pattern comes
 * from outside and may backtrack endlessly.
 */
function validateAskUserAnswer(
  question: AskUserQuestion,
  answer: QuestionAnswer | undefined,
  fitsPattern: (pattern: string, text: string) => boolean,
): string | null {
  if (isBlankAnswer(answer)) return question.required === false ? null : 'Required'
  const { min = -Infinity, max = Infinity, minLength = 0, maxLength = Infinity, pattern } = question
  const type = questionFieldType(question)
  if (isNumeric(type)) {
    const number = Number(answer)
    if (!Number.isFinite(number)) return 'Enter a number'
    if (type === 'integer' && !Number.isInteger(number)) return 'Enter a whole number'
    if (number < min) return `Must be at least ${min}`
    return number > max ? `Must be at most ${max}` : null
  }
  if (Array.isArray(answer)) {
    if (answer.length < min) return `Choose at least ${min}`
    return answer.length > max ? `Choose ${max} or fewer` : null
  }
  if (typeof answer !== 'string') return null
  if (answer.length < minLength) return `Use at least ${minLength} characters`
  if (answer.length > maxLength) return `Use ${maxLength} characters or fewer`
  return pattern && !fitsPattern(pattern, answer) ? 'Use the requested format' : null
}

export function askUserErrors(
  rows: readonly AskUserRow[],
  fitsPattern: (pattern: string, text: string) => boolean,
): Map<string, string> {
  const errors = new Map<string, string>()
  for (const { request, question, custom } of rows) {
    const answerOf = (field: AskUserQuestion) => request.answers[questionKey(field)]
    const isAnsweredOtherwise =
      custom !== null && isBlankAnswer(answerOf(question)) && !isBlankAnswer(answerOf(custom))
    const fields = [...(isAnsweredOtherwise ? [] : [question]), ...(custom ? [custom] : [])]
    for (const field of fields) {
      // The free-text field is optional even if the request marks it as required.
      const asked = field === custom ? { ...field, required: false } : field
      const message = validateAskUserAnswer(asked, answerOf(field), fitsPattern)
      if (message) errors.set(questionAnswerKey(pendingQuestionKey(request), field), message)
    }
  }
  return errors
}

/** Adds an answer to the request's answers. If free text is meant to replace the choice, answering one clears the other. */
export function setAskUserAnswer(
  { request, question, custom }: AskUserRow,
  field: AskUserQuestion,
  answer: QuestionAnswer,
): QuestionAnswers {
  const next = { ...request.answers, [questionKey(field)]: answer }
  const other = field === question ? custom : question
  const isExclusive = /\binstead of\b/i.test(custom?.description ?? '')
  if (!other || !isExclusive || isBlankAnswer(answer)) return next
  const known = next[questionKey(other)]
  if (!isBlankAnswer(known)) next[questionKey(other)] = Array.isArray(known) ? [] : null
  return next
}

/** The person's answers, one line for each question. Unchanged default values are left out. */
export function listGivenAnswers(requests: readonly PendingQuestion[]): string[] {
  return listAskUserRows(requests).flatMap(({ request, question, custom }) => {
    const given = [question, ...(custom ? [custom] : [])].flatMap(field => {
      const answer = request.answers[questionKey(field)]
      if (isBlankAnswer(answer) || JSON.stringify(answer) === JSON.stringify(field.defaultValue)) return []
      const chosen = typeof answer === 'boolean' ? (answer ? 'Yes' : 'No') : answer
      const labelOf = (value: unknown) =>
        field.options?.find(option => askUserOptionValue(option) === value)?.label ?? String(value)
      return [chosen].flat().map(labelOf)
    })
    const asked = question.question.trim()
    return given.length ? [`${asked}${/[?:.!]$/.test(asked) ? '' : ':'} ${given.join(', ')}`] : []
  })
}
