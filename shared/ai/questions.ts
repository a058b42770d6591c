/*
 * Helpers for questions that an agent asks: keys, field types, blank checks, option search and
 * answers. Answers are stored by question key, so defaults, typed answers and repeated questions
 * meet only if they use the same key.
 */
import type {
  AskUserOption,
  AskUserQuestion,
  PendingQuestion,
  QuestionAnswer,
  QuestionAnswers,
} from './session-records.ts'

/**
 * A blank id counts as missing, and then the question's own text is the key.
 */
export const questionKey = (question: AskUserQuestion): string => question.id?.trim() || question.question
export const pendingQuestionKey = ({
  requestId,
  toolId,
}: Pick<PendingQuestion, 'requestId' | 'toolId'>): string => requestId || toolId
export const askUserOptionValue = (option: AskUserOption): string => option.value ?? option.label

/**
 * An explicit type wins over multiSelect, and that over the options. An empty option list means a
 * text field.
 */
export function questionFieldType(question: AskUserQuestion): NonNullable<AskUserQuestion['type']> {
  if (question.type) return question.type
  if (question.multiSelect) return 'multi-select'
  return question.options?.length ? 'single-select' : 'text'
}
/**
 * 0 and false are real answers, not blank ones.
 */
export function isBlankAnswer(answer: QuestionAnswer | undefined): boolean {
  if (answer === undefined || answer === null) return true
  if (typeof answer === 'string') return !answer.trim()
  return Array.isArray(answer) && answer.length === 0
}
export function filterQuestionOptions(options: readonly AskUserOption[], filter: string): AskUserOption[] {
  // A blank filter becomes an empty string, which every option contains, so all are returned.
  const wanted = filter.trim().toLowerCase()
  return options.filter(({ label, description }) =>
    `${label}\n${description ?? ''}`.toLowerCase().includes(wanted),
  )
}

function isAnswer(value: unknown): value is QuestionAnswer {
  if (Array.isArray(value)) return value.every(part => typeof part === 'string')
  return value === null || ['string', 'number', 'boolean'].includes(typeof value)
}
/**
 * A null default is kept as an answer, while a question without a default gets no entry.
 */
export function defaultQuestionAnswers(questions: readonly AskUserQuestion[]): QuestionAnswers {
  return Object.fromEntries(
    questions
      .filter(({ defaultValue }) => isAnswer(defaultValue))
      .map(question => [questionKey(question), question.defaultValue as QuestionAnswer]),
  )
}

/** Keeps the person's answers when a question is sent again, unless its type has changed. */
export function carryQuestionAnswers(
  answers: QuestionAnswers,
  questions: readonly AskUserQuestion[],
  newQuestions: readonly AskUserQuestion[],
  newAnswers: QuestionAnswers,
): QuestionAnswers {
  const carried = { ...newAnswers }
  for (const question of newQuestions) {
    const key = questionKey(question)
    const before = questions.find(known => questionKey(known) === key)
    const typed = answers[key]
    // Example: a text question answered "x" comes back with options, so it is now single-select
    // and "x" is dropped.
    if (typed !== undefined && before && questionFieldType(before) === questionFieldType(question))
      carried[key] = typed
  }
  return carried
}
