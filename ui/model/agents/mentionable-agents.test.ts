/*
 * Checks which agents a prompt can mention and when a mention leads to a separate thread. The
 * expected ids show both which agents remain and their order.
 */
import type { AgentDefinition } from '@shared/agents/agent-definition.ts'
import { expect, test } from 'vitest'
import { findMentionableAgents, findMentionedThreadAgent } from './mentionable-agents.ts'

/**
 * The cast allows incomplete definitions. An override replaces calling or scope as a whole, so a
 * case must repeat the nested fields it needs.
 */
const agent = (id: string, handle: string, more: object = {}) =>
  ({
    id,
    handle,
    name: handle,
    description: '',
    enabled: true,
    source: 'user',
    scope: { kind: 'global' },
    calling: { mention: true, onMention: 'beside' },
    ...more,
  }) as AgentDefinition
const inShop = { scope: { kind: 'project', projectId: 'shop' } }

test("a project's agent replaces a global one with the same handle, even if it is disabled", () => {
  const all = [
    agent('1', 'reviewer'),
    agent('2', 'reviewer', inShop),
    agent('3', 'tester'),
    agent('4', 'tester', { ...inShop, enabled: false }),
    agent('5', 'silent', { calling: { mention: false } }),
    agent('6', 'built', { source: 'builtin' }),
    agent('7', 'a-reviewer'),
  ]
  const found = (project: string | null, query = '') =>
    findMentionableAgents(all, project, query).map(({ id }) => id)
  // Agent 2 replaces 1. The disabled 4 still hides 3 and isn't offered itself, so the project has
  // no tester. An empty query matches every handle, which leaves the order to the alphabet.
  expect(found('shop')).toEqual(['7', '2'])
  // Agents of the shop don't count in another project, so both global ones return.
  expect(found('other')).toEqual(['7', '1', '3'])
  // Handles that begin with the query come first.
  expect(found('shop', 'RE')).toEqual(['2', '7'])
})

test('a prompt gets its own thread if the chosen agent is mentioned, or one that always uses a thread', () => {
  const all = [agent('1', 'beside'), agent('2', 'own', { calling: { mention: true, onMention: 'thread' } })]
  const mentions = (...ids: string[]) =>
    ids.map(agentId => ({ kind: 'mention' as const, target: { agentId } }))
  // Agent 1 answers beside the conversation, so a mention alone isn't enough. It gets a thread
  // only when it is also the chosen agent, as in the next line.
  expect(findMentionedThreadAgent(all, mentions('1'))).toBeUndefined()
  expect(findMentionedThreadAgent(all, mentions('1'), '1')?.id).toBe('1')
  expect(findMentionedThreadAgent(all, mentions('1', '2'))?.id).toBe('2')
})
