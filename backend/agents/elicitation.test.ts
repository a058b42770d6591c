/*
 * Checks how a form that an agent sends turns into questions: which limits are kept, which text
 * field answers another question, and when a default appears. Each test passes its fields through
 * ask, which wraps them in a complete request.
 */
import type { CreateElicitationRequest } from '@agentclientprotocol/sdk'
import { expect, test } from 'vitest'
import { toQuestions } from './elicitation.ts'

/**
 * The cast lets a test give its fields as a plain object.
 */
const ask = (properties: object, required: string[] = []) =>
  toQuestions({
    mode: 'form',
    sessionId: 's',
    message: 'Please answer.',
    requestedSchema: { type: 'object', properties, required },
  } as unknown as CreateElicitationRequest)

test('a form keeps its limits, so that the agent gets no answer that it refuses', () => {
  const questions = ask({
    count: { type: 'integer', minimum: 1, maximum: 9 },
    tags: { type: 'array', minItems: 1, maxItems: 2, items: { enum: ['a', 'b', 'c'] } },
    name: { type: 'string', minLength: 2, maxLength: 8, pattern: '^v' },
  })
  // Limits on a number and on the count of choices both arrive as min and max.
  expect(questions).toMatchObject([
    { type: 'integer', min: 1, max: 9 },
    { type: 'multi-select', min: 1, max: 2 },
    { type: 'text', minLength: 2, maxLength: 8, pattern: '^v' },
  ])
})

test('a free-text field belongs to its question, and options have separate labels and descriptions', () => {
  const _meta = { '_claude/askUserQuestionOption': { description: 'Slow', preview: '`a`' } }
  const [choice, other] = ask({
    question_0: { type: 'string', title: 'Way', oneOf: [{ const: 'A', title: 'A — Slow', _meta }] },
    question_0_custom: { type: 'string', title: 'Other', description: 'Type it instead of choosing.' },
  })
  // The metadata has the parts separately, so the label is the bare value "A" and not the title "A
  // — Slow".
  expect(choice!.options).toEqual([{ label: 'A', value: 'A', description: 'Slow', preview: '`a`' }])
  expect(other).toMatchObject({ customAnswerFor: 'question_0', header: 'Other' })

  // Here only the metadata links the note to its question, as the name "way_note" doesn't end in
  // "_custom".
  const codex = { questionId: 'way', role: 'user_note' }
  expect(
    ask({
      way: { type: 'string', oneOf: [] },
      way_note: { type: 'string', title: 'Note', _meta: { codex } },
    }),
  ).toMatchObject([{}, { customAnswerFor: 'way', header: 'Note' }])
  // The field's name ends in "_custom", but there is no question called "is" to which it could belong.
  expect(ask({ is_custom: { type: 'boolean' } })[0]).not.toHaveProperty('customAnswerFor')
})

test('a required checkbox starts as false', () => {
  const [needed, other] = ask({ tests: { type: 'boolean' }, docs: { type: 'boolean' } }, ['tests'])
  expect(needed).toMatchObject({ required: true, defaultValue: false })
  // An optional checkbox gets no default, so leaving it alone stays different from answering
  // false.
  expect(other).not.toHaveProperty('defaultValue')
})
