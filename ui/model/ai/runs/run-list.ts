/*
 * Divides background tasks and subagents into a running and a done section, with tasks ahead of
 * subagents. If any entry has a parent, the tree is rebuilt and each tree is placed as a whole by
 * its root; otherwise the entries are placed one by one. Totals are counted before the filter
 * applies. At the end, the done items are regrouped so that trees with a failure come first.
 */
import type { AiBackgroundTask } from '@shared/ai/thread-work.ts'
import { backgroundTaskTitle, MAX_LIST_ROWS, subagentEntryStatus } from './run-labels.ts'
import { buildRunTree, type AiRunTreeEntry, type RunTreeNode } from './run-tree.ts'

export type SideListItem = { key: string; id: string; failed: boolean; depth?: number; branch?: boolean } & (
  | { kind: 'task'; task: AiBackgroundTask }
  | { kind: 'subagent'; child: AiRunTreeEntry }
)
export interface RunListSection {
  items: SideListItem[]
  /** Number of items, including those that the filter hides. */
  total: number
  /**
   * Counts just the failed ones among `items`, so unlike `total` it shrinks with the filter and
   * with closed branches. It is 0 for the running section.
   */
  failed: number
}
export interface RunList {
  running: RunListSection
  done: RunListSection
}

/** Subagents and background tasks of a thread, running and finished ones. */
export function buildRunList(options: {
  tasks: readonly AiBackgroundTask[]
  children: readonly AiRunTreeEntry[]
  needsYou: (sessionId: string) => boolean
  query?: string
  branches: ReadonlySet<string>
}): RunList {
  const { branches, children, needsYou, tasks } = options
  const query = options.query?.trim().toLowerCase() ?? ''
  // Without a query everything matches. Otherwise one text that contains it, in any case, is
  // enough.
  const matches = (...texts: (string | null | undefined)[]) =>
    !query || texts.some(text => text?.toLowerCase().includes(query))
  const entryMatches = ({ description, title }: AiRunTreeEntry) => matches(title, description)
  const labelOf = (entry: AiRunTreeEntry) => subagentEntryStatus(entry, needsYou(entry.sessionId)).label
  const isFailed = (entry: AiRunTreeEntry) => labelOf(entry) === 'failed'
  // An entry that waits for the person is not over even when idle, since its label is then "needs
  // you" and not "failed". One with an unknown state also stays in the running section.
  const isOver = (entry: AiRunTreeEntry) =>
    isFailed(entry) || (entry.state?.kind === 'idle' && !needsYou(entry.sessionId))

  const sections = {
    running: { tasks: [] as SideListItem[], entries: [] as SideListItem[], total: 0 },
    done: { tasks: [] as SideListItem[], entries: [] as SideListItem[], total: 0 },
  }
  for (const task of tasks) {
    const section = sections[task.state === 'running' ? 'running' : 'done']
    section.total++
    if (matches(backgroundTaskTitle(task), task.description, task.name))
      section.tasks.push({
        key: `task:${task.id}`,
        kind: 'task',
        id: task.id,
        task,
        failed: task.state === 'failed',
      })
  }
  const toItem = (child: AiRunTreeEntry, more = {}): SideListItem => ({
    key: `subagent:${child.sessionId}`,
    kind: 'subagent',
    id: child.sessionId,
    child,
    failed: isFailed(child),
    ...more,
  })

  if (children.some(({ parentId }) => parentId)) {
    // Finds children by session id, so an entry is reached only if its parent is in `children` as
    // well.
    const below = (entry: AiRunTreeEntry) => children.filter(({ parentId }) => parentId === entry.sessionId)
    const nodeItem = ({ children: inner, depth, entry }: RunTreeNode) =>
      toItem(entry, { depth, branch: inner.length > 0 })
    const all = (node: RunTreeNode): RunTreeNode[] => [node, ...node.children.flatMap(all)]
    // A node also counts as found when something below it matches, which keeps the way down to the
    // match visible.
    const found = (node: RunTreeNode): boolean => entryMatches(node.entry) || node.children.some(found)
    const shown = (node: RunTreeNode): RunTreeNode[] => {
      // A filter disregards closed branches; without one, children appear only below nodes whose
      // session id is in `branches`.
      if (query) return all(node).filter(found)
      return [node, ...(branches.has(node.entry.sessionId) ? node.children.flatMap(shown) : [])]
    }
    const roots = buildRunTree(
      children.filter(({ parentId }) => !parentId),
      below,
    )
    for (const key of ['running', 'done'] as const) {
      const section = sections[key]
      // The root alone decides the section, so a finished agent below a running one is listed
      // under running.
      const own = roots.filter(({ entry }) => isOver(entry) === (key === 'done'))
      const nodes = own.flatMap(all)
      section.total += nodes.length
      const matching = query ? nodes.filter(found) : nodes
      // A grid has no use for closed branches, so all matching nodes are listed. With 10 tasks and
      // 3 nodes the sum is 13, which exceeds the limit of 12 even if two of the nodes are in a
      // closed branch.
      const isGrid = section.tasks.length + matching.length > MAX_LIST_ROWS
      section.entries = (isGrid ? matching : own.flatMap(shown)).map(nodeItem)
    }
  } else {
    // Sorts a copy, as `children` is read-only. The sort is stable, so entries that are equal in
    // this respect keep their order.
    const waitingFirst = [...children].sort(
      (a, b) => Number(needsYou(b.sessionId)) - Number(needsYou(a.sessionId)),
    )
    for (const key of ['running', 'done'] as const) {
      const own = (key === 'running' ? waitingFirst : children).filter(
        entry => isOver(entry) === (key === 'done'),
      )
      sections[key].total += own.length
      sections[key].entries = own.filter(entryMatches).map(entry => toItem(entry))
    }
  }
  const done = [...sections.done.tasks, ...sections.done.entries]
  const failed = done.filter(item => item.failed)
  // An agent and those that it called stay together, so failures move up as whole trees.
  const treeOf = (item: SideListItem) =>
    item.kind === 'subagent' ? (item.child.path?.[0] ?? item.id) : item.key
  // With good, a and b in this order, where a called b and b failed, the tree of b is a. Both a
  // and b then move ahead of good and keep their own order.
  const failedTrees = new Set(failed.map(treeOf))
  const isFirst = (item: SideListItem) => failedTrees.has(treeOf(item))
  return {
    running: {
      items: [...sections.running.tasks, ...sections.running.entries],
      total: sections.running.total,
      failed: 0,
    },
    done: {
      items: [...done.filter(isFirst), ...done.filter(item => !isFirst(item))],
      total: sections.done.total,
      failed: failed.length,
    },
  }
}
