/*
 * Checks how new agents come about: as a copy, from the templates, and from an assistant's JSON.
 * The cases centre on handles, which must be free in their scope and within the length limit, and
 * on values that must be dropped.
 */
import type { AgentDefinition } from '@shared/agents/agent-definition.ts'
import { expect, test } from 'vitest'
import { agentDraftFromJson } from './agent-draft-json.ts'
import { buildDefaultAgents, createAgentDraft, makeAgentCopy } from './agent-drafts.ts'
import { presetOfToolPolicy } from './tool-policy.ts'

/**
 * Uses the handle as id and name too, so a case needs to state only what matters to it.
 */
const agent = (handle: string, more: Partial<AgentDefinition> = {}) => ({
  ...createAgentDraft(),
  id: handle,
  name: handle,
  handle,
  ...more,
})

test('a copy gets the first free handle, shortened to the maximum length', () => {
  const long = 'a'.repeat(32)
  // "reviewer-copy" is taken, so the copy of the first agent has to move on to a number.
  const all = [agent('reviewer', { path: '/x.md' }), agent('reviewer-copy'), agent(long)]
  expect(makeAgentCopy(all[0]!, all)).toMatchObject({
    id: '',
    name: 'reviewer copy',
    handle: 'reviewer-copy-2',
  })
  expect(makeAgentCopy(all[0]!, all)).not.toHaveProperty('path')
  // 32 characters less the 5 of "-copy" leave 27 of the original handle.
  expect(makeAgentCopy(all[2]!, all).handle).toBe(`${'a'.repeat(27)}-copy`)
})

test('the default agents skip a handle that is taken', () => {
  const shop = { kind: 'project', projectId: 'shop' } as const
  // The global reviewer blocks the template of that handle. The planner belongs to a project and
  // doesn't block the global one, so 6 of the 7 templates are added.
  const { added, kept } = buildDefaultAgents([agent('reviewer'), agent('planner', { scope: shop })])
  expect([added.length, kept]).toEqual([6, ['reviewer']])
})

test('agentDraftFromJson drops values that are not offered here', () => {
  // Objects are wrapped in a fence with an uppercase language tag, which the parser must also
  // accept. Strings go in as they are.
  const read = (reply: object | string) =>
    agentDraftFromJson(
      typeof reply === 'string' ? reply : `\`\`\`JSON\n${JSON.stringify(reply)}\n\`\`\``,
      ['docs'],
      ['codex'],
    )
  const draft = {
    name: ' Test Writer ',
    instructions: 'Write.',
    handle: 'Test_Writer',
    skills: ['docs', 'x', 'docs'],
  }
  expect(read(draft)).toMatchObject({ name: 'Test Writer', handle: 'test-writer', skills: ['docs'] })
  // Neither the given handle nor the name yields a valid handle here, so the fixed one is used.
  expect(read({ ...draft, name: '!', handle: 'orvo' })?.handle).toBe('new-agent')
  // The model goes with the runtime that isn't offered.
  expect(read({ ...draft, runtime: 'other', model: 'm' })).not.toHaveProperty('model')
  expect(read({ ...draft, runtime: 'codex', model: ' m ', effort: '' })).toMatchObject({
    runtime: 'codex',
    model: 'm',
  })
  expect(presetOfToolPolicy(read({ ...draft, toolPreset: 'read-only' })!.tools)).toBe('read-only')
  // Prose before the JSON, an array and a blank name each make the reply unusable.
  for (const reply of ['Here it is: {}', '[]', { ...draft, name: ' ' }]) expect(read(reply)).toBeNull()
})
