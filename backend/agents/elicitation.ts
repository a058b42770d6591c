import type {
  CreateElicitationRequest,
  ElicitationPropertySchema,
  ElicitationSchema,
  EnumOption,
} from '@agentclientprotocol/sdk'
import type { AskUserOption, AskUserQuestion, QuestionAnswers } from '@shared/ai/session-records.ts'

const fromNames = (names: readonly string[]): AskUserOption[] =>
  names.map(name => ({ label: name, value: name }))
/**
 * Reads options that have a title. Some agents put the description into the title, too, and send both parts separately as
 * metadata.
 */
function fromTitled(options: readonly EnumOption[]): AskUserOption[] {
  return options.map(({ _meta, const: value, title, description }) => {
    const parts = _meta?.['_claude/askUserQuestionOption'] as Partial<AskUserOption> | undefined
    const about = parts?.description ?? description
    return {
      label: parts ? value : title,
      value,
      ...(about && { description: about }),
      ...(parts?.preview && { preview: parts.preview }),
    }
  })
}

function choicesOf(schema: Record<string, unknown>): AskUserOption[] {
  if (Array.isArray(schema.oneOf)) return fromTitled(schema.oneOf as EnumOption[])
  if (Array.isArray(schema.anyOf)) return fromTitled(schema.anyOf as EnumOption[])
  return Array.isArray(schema.enum) ? fromNames(schema.enum as string[]) : []
}
function typeOf(schema: ElicitationPropertySchema, options: AskUserOption[]): AskUserQuestion['type'] {
  if (schema.type === 'array') return 'multi-select'
  if (schema.type === 'boolean') return 'boolean'
  if (schema.type === 'number' || schema.type === 'integer') return schema.type
  return options.length ? 'single-select' : 'text'
}

const BOUNDS = {
  min: ['minimum', 'minItems'],
  max: ['maximum', 'maxItems'],
  minLength: ['minLength'],
  maxLength: ['maxLength'],
}
function boundsOf(schema: Record<string, unknown>): Partial<AskUserQuestion> {
  const found = Object.entries(BOUNDS).flatMap(([bound, names]) =>
    names.map(name => [bound, schema[name]]).filter(([, value]) => typeof value === 'number'),
  )
  return {
    ...(Object.fromEntries(found) as Partial<AskUserQuestion>),
    ...(typeof schema.pattern === 'string' && { pattern: schema.pattern }),
  }
}

/** Finds the question to which a text field belongs. Agents send the choice "other answer" as a field of its own. */
function otherWordsFor(id: string, schema: Record<string, unknown>, ids: readonly string[]): string | null {
  const meta = schema._meta as { codex?: { questionId?: string } } | null | undefined
  const question = meta?.codex?.questionId ?? /^(.+)_custom$/.exec(id)?.[1]
  return question !== undefined && question !== id && ids.includes(question) ? question : null
}

/** Turns a form that an agent sends into questions. The id of a question is the name of its field. */
export function toQuestions(request: CreateElicitationRequest): AskUserQuestion[] {
  if (request.mode === 'url') {
    const { elicitationId, url } = request as { elicitationId: string; url: string }
    return [{ id: elicitationId, question: request.message, type: 'url', url }]
  }
  const { properties = {}, required } = (request as { requestedSchema: ElicitationSchema }).requestedSchema
  return Object.entries(properties).map(([id, schema]) => {
    const details = schema as Record<string, unknown>
    const options = choicesOf((schema.type === 'array' ? details.items : details) as Record<string, unknown>)
    const question = (details.title as string) || id
    const isRequired = required?.includes(id) ?? false
    // A required checkbox begins as "no", which is a valid answer.
    const defaultValue = details.default ?? (schema.type === 'boolean' && isRequired ? false : undefined)
    const customAnswerFor = otherWordsFor(id, details, Object.keys(properties))
    return {
      id,
      question,
      ...(customAnswerFor !== null && { customAnswerFor, header: question }),
      type: typeOf(schema, options),
      required: isRequired,
      ...(typeof details.description === 'string' && { description: details.description }),
      ...(options.length && { options }),
      ...(schema.type === 'array' && { multiSelect: true }),
      ...boundsOf(details),
      ...(defaultValue !== undefined && { defaultValue }),
    }
  })
}

/** Leaves out questions that the person hasn't answered, because the protocol has no value for that. */
export function toElicitationContent(answers: QuestionAnswers): QuestionAnswers {
  return Object.fromEntries(Object.entries(answers).filter(([, answer]) => answer !== null && answer !== ''))
}
