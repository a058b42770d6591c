/*
 * Checks how runs are nested, ordered and filtered, comparing only the ids that come out. The
 * first two tests build a tree, flatten it and pass it to `buildRunList`, which takes its tree
 * path; the last one passes entries without parents and so takes the flat path.
 */
import type { AgentRun, AiBackgroundTask } from '@shared/ai/thread-work.ts'
import { expect, it } from 'vitest'
import { buildRunList } from './run-list.ts'
import { agentRunEntry, buildRunTree, flattenRunTree, type AiRunTreeEntry } from './run-tree.ts'

const run = (id: string, more: Partial<AgentRun> = {}): AgentRun => ({
  runId: id,
  threadId: `thread-${id}`,
  agent: { id, name: id, handle: id, avatar: { icon: 'bot', color: 'blue' } },
  startedAtMs: 1,
  ...more,
})
const entry = (id: string, more?: Partial<AgentRun>) => agentRunEntry(run(id, more), 'ai:top')
/**
 * By default there are no tasks, nobody waits for input and all branches are closed; `more`
 * overrides any of these.
 */
const list = (children: readonly AiRunTreeEntry[], more: Partial<Parameters<typeof buildRunList>[0]> = {}) =>
  buildRunList({ tasks: [], children, needsYou: () => false, branches: new Set(), ...more })
const ids = ({ items }: { items: readonly { id: string }[] }) => items.map(({ id }) => id)

it('follows agents that call each other three levels deep, and never in a circle', () => {
  // Agent a also calls itself, and d would be on a fourth level. Neither shows up below: the first
  // is cut because its thread is already above, the second by the depth limit.
  const calls: Record<string, string[]> = { a: ['b', 'a'], b: ['c'], c: ['d'] }
  const tree = buildRunTree([entry('a')], ({ run: caller }) =>
    (calls[caller!.runId] ?? []).map(id => entry(id)),
  )
  const found = flattenRunTree(tree)
  expect(found.map(({ depth, path }) => [depth, path!.join('/')])).toEqual([
    [1, 'a'],
    [2, 'a/b'],
    [3, 'a/b/c'],
  ])
  expect(ids(list(found).running)).toEqual(['a'])
  // Opening a reveals b but not c, because the branch of b is still closed.
  expect(ids(list(found, { branches: new Set(['a']) }).running)).toEqual(['a', 'b'])
  // A query looks into closed branches, and a and b stay because they lead to the match.
  expect(ids(list(found, { query: 'c' }).running)).toEqual(['a', 'b', 'c'])
})

it('keeps a failed agent below the agent that called it', () => {
  const tree = buildRunTree(
    [entry('good', { outcome: 'done' }), entry('a', { outcome: 'done' })],
    ({ run }) => (run!.runId === 'a' ? [entry('b', { outcome: 'failed' })] : []),
  )
  const { done } = list(flattenRunTree(tree), { branches: new Set(['a']) })
  // Agent a succeeded, but the failure of b lifts the whole tree above "good".
  expect(ids(done)).toEqual(['a', 'b', 'good'])
})

it('puts agents that need input first, and failures before successes', () => {
  const task: AiBackgroundTask = {
    id: 't',
    taskType: 'shell',
    command: 'npm run dev',
    state: 'running',
    canStop: true,
    showInList: true,
  }
  const children = [
    entry('good', { outcome: 'done' }),
    entry('busy'),
    entry('asks'),
    entry('bad', { outcome: 'failed' }),
  ]
  const { done, running } = list(children, { tasks: [task], needsYou: id => id === 'asks' })
  expect(ids(running)).toEqual(['t', 'asks', 'busy'])
  expect(ids(done)).toEqual(['bad', 'good'])
  expect(done.failed).toBe(1)
  const filtered = list(children, { tasks: [task], query: 'DEV' })
  // The total counts the task, "asks" and "busy", although the filter leaves only the task.
  expect([ids(filtered.running), filtered.running.total]).toEqual([['t'], 3])
})
