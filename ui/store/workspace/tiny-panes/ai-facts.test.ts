/*
 * Checks which chip, strip, rows and footer the preview of an AI thread derives from its summary.
 * Each case starts from the same quiet summary and overrides a few fields, so a result can be
 * traced to these overrides.
 */
import type { AiThreadSummary } from '@shared/ai/thread-summary.ts'
import type { AiBinding } from '@shared/workspace/pane-binding-types.ts'
import { expect, test } from 'vitest'
import type { Velmora } from '../../store-slices.ts'
import { buildAiTinyPaneFacts } from './ai-facts.ts'

const QUIET = {
  activity: null,
  error: null,
  headline: null,
  tools: [],
  fileChanges: null,
  pending: [],
  busy: false,
  subagents: { total: 0, running: 0, needsYou: 0 },
  background: { running: 0 },
  provider: 'helper',
  mode: 'agent',
  turnCount: 2,
  updatedAt: '',
  firstPrompt: 'Mend the cart',
}
const pending = (kind: string) => ({ pending: [{ kind, title: 'Run tests' }] })
/**
 * The casts let the tests pass just the few fields that the builder reads. If the builder starts
 * to read more of the state, they have to be added here.
 */
function factsOf(changes: object) {
  const summary = { ...QUIET, ...changes } as unknown as AiThreadSummary
  const state = { aiThreadSummaries: { t: summary }, availableAgents: [], registryAgents: [] }
  const binding = { kind: 'ai', threadId: 't', provider: 'helper', cwd: '/shop' } as unknown as AiBinding
  return buildAiTinyPaneFacts({ state } as unknown as Velmora, binding)
}

// The third case shows that chip and strip rank differently: the error wins the chip, the question
// wins the strip. An agentCall alone yields neither.
test.each([
  [{ activity: 'streaming' }, 'Running', undefined],
  [pending('permission'), 'Needs you', 'Permission · Run tests'],
  [{ ...pending('question'), error: 'Lost' }, 'Error', 'Question'],
  [{ ...pending('agentCall') }, undefined, undefined],
  [{ error: 'Lost' }, 'Error', 'Lost'],
  [{ error: 'agent-unavailable:binary-missing:Install it.' }, 'Error', 'Install it.'],
])('the preview of a thread shows what it waits for: %j', (changes, chip, strip) => {
  const facts = factsOf(changes)
  expect([facts.chip?.text, facts.strip?.text]).toEqual([chip, strip])
})

test('the preview of an idle thread shows its first prompt, or that it is empty', () => {
  expect(factsOf({})).toMatchObject({ rows: [{ text: 'Mend the cart' }], footer: { text: '2 turns' } })
  expect(factsOf({ turnCount: 0 })).toMatchObject({ loaded: true, rows: [{ text: 'No messages yet' }] })
})
