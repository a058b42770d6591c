/*
 * Checks when the autosave of the agent editor writes and what it keeps, against a fake store and
 * a fake clock. Each test opens the composable, edits or replaces the draft, moves the clock and
 * compares the store with the editor. The times follow from the 600 ms of quiet before an
 * automatic save and the 100 ms that a fake save takes.
 */
import type { AgentDefinition } from '@shared/agents/agent-definition.ts'
import { beforeEach, expect, test, vi } from 'vitest'
import { effectScope, nextTick, shallowReactive } from 'vue'
import { createAgentDraft } from '@/model/agents/agent-drafts.ts'
import { useAgentEditorAutosave } from './useAgentEditorAutosave.ts'

/** Fake store of agent files, which the tests also change directly. */
const files = vi.hoisted(() => ({ store: undefined as unknown }))
vi.mock('@/store/agents/agent-definitions.ts', () => ({ useAgentDefinitions: () => files.store }))
vi.mock('@/platform/toast-queue.ts', () => ({ useToastQueue: () => ({ add() {} }) }))

let version = 0
/**
 * An agent without an id gets its handle as the id, and each write gets a new version, by which
 * the editor notices a changed file. The list is replaced instead of mutated, because
 * shallowReactive reports only the assignment.
 */
const write = (agent: AgentDefinition) => {
  const written = { ...agent, id: agent.id || agent.handle, version: `v${++version}` }
  store.agents = [...store.agents.filter(({ id }) => id !== written.id), written]
  return written
}
const store = shallowReactive({
  agents: [] as AgentDefinition[],
  loaded: true,
  refresh: () => Promise.resolve(),
  save: vi.fn<(agent: AgentDefinition) => Promise<AgentDefinition>>(),
})
files.store = store
beforeEach(() => {
  vi.useFakeTimers()
  store.agents = []
  store.save.mockReset().mockImplementation(async agent => {
    await new Promise(done => setTimeout(done, 100))
    return write(agent)
  })
})
/**
 * The effect scope stands in for a component: stopping it runs the onScopeDispose handler that
 * saves or keeps the remaining changes.
 */
const open = (agent?: AgentDefinition) => {
  const scope = effectScope()
  return { ...scope.run(() => useAgentEditorAutosave(agent, () => {}))!, close: () => scope.stop() }
}

test('text written during a save is kept, and saved next', async () => {
  const editor = open()
  for (const name of ['Test', 'Test w', 'Test writer']) {
    editor.setName(name)
    await vi.advanceTimersByTimeAsync(100)
  }
  expect(store.save).not.toHaveBeenCalled()
  // The last name came at 200 ms, so the save starts at 800 and ends at 900. The clock goes from
  // 300 to 850 here, which puts the next edit in the middle of the save.
  await vi.advanceTimersByTimeAsync(550)
  expect(store.save).toHaveBeenCalledOnce()
  editor.draft.value.instructions = 'Be short. '
  await vi.advanceTimersByTimeAsync(2000)
  // Renaming a saved agent doesn't change its handle.
  editor.setName('Tester')
  expect(editor.draft.value).toMatchObject({ handle: 'test-writer', instructions: 'Be short. ' })
  editor.close()
  await vi.advanceTimersByTimeAsync(200)
  expect(store.agents).toMatchObject([{ name: 'Tester', handle: 'test-writer', instructions: 'Be short. ' }])
})

test("a change of the file outside of the editor overwrites no unsaved text, and isn't overwritten itself", async () => {
  const agent = write({ ...createAgentDraft('reviewer'), instructions: 'Old' })
  const editor = open(agent)
  write({ ...agent, instructions: 'By hand' })
  await nextTick()
  expect([editor.draft.value.instructions, editor.conflict.value]).toEqual(['By hand', null])

  editor.draft.value.instructions = 'Mine'
  // The draft is already dirty, so the new version is reported as a conflict instead of being
  // loaded, and no save starts.
  write({ ...agent, instructions: 'By hand again' })
  await vi.advanceTimersByTimeAsync(5000)
  expect([editor.conflict.value, store.save.mock.calls.length]).toEqual(['changed', 0])
  // The conflict remains when the editor is closed and opened again.
  editor.close()
  await vi.advanceTimersByTimeAsync(500)
  const again = open(store.agents[0])
  expect([again.conflict.value, again.draft.value.instructions]).toEqual(['changed', 'Mine'])
  expect(store.agents[0]!.instructions).toBe('By hand again')
  // Awaiting this right away would hang, because the fake save ends only when the clock moves.
  const kept = again.settle('draft')
  await vi.advanceTimersByTimeAsync(500)
  expect([await kept, store.agents[0]!.instructions]).toEqual([true, 'Mine'])
})

test('an agent whose unchanged file was moved stays in its new folder after an edit', async () => {
  const agent = write({ ...createAgentDraft('reviewer'), path: '/home/reviewer.md' })
  const editor = open(agent)
  const scope = { kind: 'project', projectId: 'shop' } as const
  // Path and scope differ, but the version doesn't. The editor must take them over anyway, or the
  // next save would write the old scope back.
  editor.reset({ ...agent, scope, path: '/shop/reviewer.md' })
  editor.draft.value.instructions = 'Be short.'
  await vi.advanceTimersByTimeAsync(1000)
  expect(store.agents).toMatchObject([{ scope, instructions: 'Be short.' }])
})

test('an agent from a template is saved without an edit, also if the editor is closed at once', async () => {
  open(createAgentDraft('planner')).close()
  await vi.advanceTimersByTimeAsync(200)
  expect(store.agents.map(({ handle }) => handle)).toEqual(['planner'])
  const editor = open(createAgentDraft('reviewer'))
  // 600 ms of quiet and 100 ms of saving end at 700.
  await vi.advanceTimersByTimeAsync(800)
  expect([editor.status.value, store.agents.length]).toEqual(['Saved', 2])
})
