/*
 * Checks which rows the AI thread tree shows for given numbers of threads, and how threads are
 * sorted. Each tree case lists the threads per project, the expanded projects, whether the tree is
 * in a space, and the expected labels, with "…" between projects.
 */
import type { AiSessionHistoryEntry } from '@shared/ai/thread-summary.ts'
import type { Project } from '@shared/contract/workspace.ts'
import { expect, test } from 'vitest'
import { type AiHistoryProjectGroup, buildAiTreeNodes, sortThreadEntries } from './ai-tree.ts'

const project = (id: string) => ({ id, name: id, path: `/${id}` }) as Project
const entry = (id: string, updatedAt = id, pinned = false) =>
  ({ id, label: id, updatedAt, pinned }) as AiSessionHistoryEntry
/**
 * The ids run from t0, so a project has a thread t6 only if it has at least seven.
 */
const threads = (count: number) => Array.from({ length: count }, (_, index) => entry(`t${index}`))

test.each([
  [
    'shows some threads of each project, and always those that are running',
    [2, 8],
    [],
    false,
    ['New session t0 t1', '…', 'New session t0 t1 t2 t3 t4 t6 Show 2 more'],
  ],
  [
    'shows all threads of an expanded project',
    [0, 6],
    ['p1'],
    false,
    ['New session', '…', 'New session t0 t1 t2 t3 t4 t5 Show less'],
  ],
  ['shows all threads of a single project', [7], [], false, ['New session t0 t1 t2 t3 t4 t5 t6']],
  ['leaves out the project row in the space of a project', [1], [], true, ['t0']],
])('%s', (_, counts, whole, inSpace, shown) => {
  const groups: AiHistoryProjectGroup[] = counts.map((count, index) => ({
    project: project(`p${index}`),
    entries: threads(count),
  }))
  // With a limit of 5, the project with 8 threads shows t0 to t4 and also t6, which leaves 2 for
  // "Show 2 more". A single project isn't cut, so all 7 appear.
  const nodes = buildAiTreeNodes(groups, {
    limit: 5,
    shownWhole: new Set(whole),
    listAlwaysShown: () => ['t6'],
    isMissing: () => false,
    inSpace,
  })
  const lines = inSpace
    ? [nodes.map(({ label }) => label).join(' ')]
    : nodes.map(({ children = [] }) => children.map(({ label }) => label).join(' '))
  expect(lines.join(' … ')).toBe(shown.join(' '))
})

test('puts pinned threads first, then the newest', () => {
  // The pinned thread has the oldest time, so it comes first only because of its pin.
  const sorted = sortThreadEntries([entry('a', '1'), entry('b', '3'), entry('c', '0', true)])
  expect(sorted.map(({ id }) => id)).toEqual(['c', 'b', 'a'])
})
