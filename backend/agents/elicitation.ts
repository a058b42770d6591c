import type {
  CreateElicitationRequest,
  ElicitationPropertySchema,
  ElicitationSchema,
  EnumOption,
} from '@agentclientprotocol/sdk'
import type { AskUserOption, AskUserQuestion, QuestionAnswers } from '@shared/ai/session-records.ts'

const fromNames = (names: readonly string[]): AskUserOption[] =>
  names.map(name => ({ label: name, value: name }))
const fromTitled = (options: readonly EnumOption[]): AskUserOption[] =>
  options.map(({ const: value, title, description }) => ({
    label: title,
    value,
    ...(description && { description }),
  }))

function choicesOf(schema: Record<string, unknown>): AskUserOption[] {
  if (Array.isArray(schema.oneOf)) return fromTitled(schema.oneOf as EnumOption[])
  if (Array.isArray(schema.anyOf)) return fromTitled(schema.anyOf as EnumOption[])
  return Array.isArray(schema.enum) ? fromNames(schema.enum as string[]) : []
}
function typeOf(schema: ElicitationPropertySchema, options: AskUserOption[]): AskUserQuestion['type'] {
  if (schema.type === 'array') return 'multi-select'
  if (schema.type === 'boolean') return 'boolean'
  if (schema.type === 'number' || schema.type === 'integer') return 'number'
  return options.length ? 'single-select' : 'text'
}

/** A form that an agent asks for, as our questions; a question's id is the name of its field. */
export function toQuestions(request: CreateElicitationRequest): AskUserQuestion[] {
  if (request.mode === 'url') {
    const { elicitationId, url } = request as { elicitationId: string; url: string }
    return [{ id: elicitationId, question: request.message, type: 'url', url }]
  }
  const { properties = {}, required } = (request as { requestedSchema: ElicitationSchema }).requestedSchema
  return Object.entries(properties).map(([id, schema]) => {
    const details = schema as Record<string, unknown>
    const options = choicesOf((schema.type === 'array' ? details.items : details) as Record<string, unknown>)
    return {
      id,
      question: (details.title as string) || id,
      type: typeOf(schema, options),
      required: required?.includes(id) ?? false,
      ...(typeof details.description === 'string' && { description: details.description }),
      ...(options.length && { options }),
      ...(schema.type === 'array' && { multiSelect: true }),
      ...(typeof details.minimum === 'number' && { min: details.minimum }),
      ...(typeof details.maximum === 'number' && { max: details.maximum }),
      ...(details.default !== undefined && details.default !== null && { defaultValue: details.default }),
    }
  })
}

/** Fields left empty are left out, which is how the protocol says "no answer". */
export function toElicitationContent(answers: QuestionAnswers): QuestionAnswers {
  return Object.fromEntries(Object.entries(answers).filter(([, answer]) => answer !== null && answer !== ''))
}
