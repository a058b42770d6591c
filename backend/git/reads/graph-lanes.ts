/*
 * Orders commits so that children precede their parents, and computes the column, colour and
 * connecting lines of each row in a commit graph. The layout goes through the rows once, from top
 * to bottom, and carries an array of open lanes along, each naming the commit it is heading for. A
 * row therefore depends on the rows above it. Children have to come first: a lane opened for a
 * parent whose row has already passed would never end.
 */
import type { GitCommitGraphEntry, GitGraphConnector, GitRefBadge } from '@shared/contract/git.ts'
import { type DescribedCommit, withoutRefs } from '../commits.ts'

/** Colours of the graph's lanes. Neighbours in this list are easy to tell apart, also for colour-blind people. */
const HUES = [212, 28, 142, 328, 268, 176, 48, 356, 96, 240]
const laneColor = (number: number) => `hsl(${HUES[number % HUES.length]} 70% 60%)`

/** Sorts commits so that each comes before its parents. Otherwise the order is kept. */
export function sortByDescent<T extends { sha: string; parents: readonly string[] }>(
  commits: readonly T[],
): T[] {
  const positions = new Map(commits.map(({ sha }, position) => [sha, position]))
  // Children in the list that aren't placed yet. Parents outside of the list are left out, so a
  // history that is cut off blocks nothing.
  const children = commits.map(() => 0)
  const parentsOf = (commit: T) => commit.parents.flatMap(sha => positions.get(sha) ?? [])
  for (const commit of commits) for (const parent of parentsOf(commit)) children[parent]!++
  const sorted: T[] = []
  // Positions of parents that were reached before all of their children. They follow directly after their last child.
  const waiting = new Set<number>()
  const take = (position: number) => {
    const open = [position]
    while (open.length) {
      const next = open.pop()!
      const commit = commits[next]!
      sorted.push(commit)
      // Reversed because the stack returns its last entry first: the line of the first parent is
      // followed before merged ones. A parent that isn't in `waiting` hasn't been reached by the
      // outer loop, which takes it at its own position.
      for (const parent of parentsOf(commit).toReversed())
        if (--children[parent]! === 0 && waiting.delete(parent)) open.push(parent)
    }
  }
  commits.forEach((_, position) => {
    if (children[position] === 0) take(position)
    else waiting.add(position)
  })
  return sorted
}

interface Lane {
  next: string
  color: string
}

function badgeOf(ref: string, color: string): GitRefBadge | null {
  if (ref.startsWith('refs/heads/')) return { label: ref.slice(11), kind: 'local', color }
  if (ref.startsWith('refs/tags/')) return { label: ref.slice(10), kind: 'tag', color }
  const isBranch = ref.startsWith('refs/remotes/') && !ref.endsWith('/HEAD')
  return isBranch ? { label: ref.slice(13), kind: 'remote', color } : null
}

export function layOutGraph(commits: readonly DescribedCommit[]): GitCommitGraphEntry[] {
  const lanes: (Lane | null)[] = []
  let colors = 0
  const openLane = (next: string): number => {
    const free = lanes.indexOf(null)
    const index = free < 0 ? lanes.length : free
    lanes[index] = { next, color: laneColor(colors++) }
    return index
  }

  return commits.map(commit => {
    const connectors: GitGraphConnector[] = []
    const connect = (
      [fromLane, from]: [number, GitGraphConnector['from']],
      [toLane, to]: [number, GitGraphConnector['to']],
      color: string,
    ) => connectors.push({ key: `${fromLane}${from}-${toLane}${to}`, fromLane, toLane, from, to, color })

    const before = lanes.length
    // Has to be asked before `openLane`, whose new lane names this commit too but must get no line
    // from the top.
    const isAwaited = lanes.some(lane => lane?.next === commit.sha)
    const own = isAwaited ? lanes.findIndex(lane => lane?.next === commit.sha) : openLane(commit.sha)
    const { color } = lanes[own]!
    lanes.forEach((lane, index) => {
      if (!lane) return
      if (lane.next !== commit.sha) connect([index, 'top'], [index, 'bottom'], lane.color)
      else if (isAwaited) connect([index, 'top'], [own, 'middle'], lane.color)
    })
    // All lanes that led to this commit end here. The lane of its first parent continues in the same column.
    lanes.forEach((lane, index) => {
      if (lane?.next === commit.sha) lanes[index] = null
    })
    const [first, ...merged] = commit.parents
    if (first) {
      // Another lane may already head for `first`. Both stay open then, and join in the row of
      // that commit.
      lanes[own] = { next: first, color }
      connect([own, 'middle'], [own, 'bottom'], color)
    }
    for (const parent of new Set(merged)) {
      if (parent === first) continue
      const known = lanes.findIndex(lane => lane?.next === parent)
      const target = known < 0 ? openLane(parent) : known
      connect([own, 'middle'], [target, 'bottom'], lanes[target]!.color)
    }
    // Taken before empty columns at the end are dropped, so that lanes ending in this row are
    // still counted.
    const laneCount = Math.max(before, lanes.length, own + 1)
    while (lanes.length && !lanes.at(-1)) lanes.pop()

    return {
      rowId: commit.sha,
      commit: withoutRefs(commit),
      laneIndex: own,
      laneCount,
      laneColor: color,
      connectors,
      branchBadges: commit.refs.flatMap(ref => badgeOf(ref, color) ?? []),
    }
  })
}
