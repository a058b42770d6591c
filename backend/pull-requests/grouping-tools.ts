/*
 * Lets an agent sort the chunks of a pull request into labelled groups. Each tool call first finds
 * the desk of the calling thread, which holds the changes to read and the callback for the result.
 * The groups handed in are checked against the desk's chunks before they are reported.
 */
import type { SemanticChunk, SemanticGroupSpec } from '@shared/pull-requests/semantic-grouping.ts'
import type { AgentTool } from '../ai/tools/tool-server.ts'
import type { PullChunks } from './git/pull-chunks.ts'

export interface GroupingDesk {
  changes: PullChunks
  readPatch: (path: string) => Promise<string>
  /**
   * Between them, the two arguments cover each chunk id of `changes` once.
   */
  report: (groups: SemanticGroupSpec[], otherChunkIds: string[]) => void
}

const TEXT = { type: 'string' }
const MAX_GROUPS = 30

/**
 * Checks the groups that an agent has made: no chunk may be in two of them. Chunks without a group are returned separately, in
 * the diff's order.
 */
export function checkGroups(
  chunks: readonly SemanticChunk[],
  given: unknown,
): { groups: SemanticGroupSpec[]; otherChunkIds: string[] } {
  // Ids that no group has taken yet. A set keeps its insertion order, so what remains at the end
  // is still in the order of `chunks`.
  const left = new Set(chunks.map(({ id }) => id))
  // Anything but an array counts as no groups, and so ends in the error for an empty report below.
  const list = Array.isArray(given) ? (given as Record<string, unknown>[]) : []
  if (list.length > MAX_GROUPS) throw new Error(`At most ${MAX_GROUPS} groups can be read.`)
  const groups = list.map(({ label, rationale, chunkIds }) => {
    if (typeof label !== 'string' || !label.trim()) throw new Error('Every group needs a label.')
    // An id repeated within one group is kept once. Only a repeat across groups is an error.
    const ids = Array.isArray(chunkIds) ? [...new Set(chunkIds.map(String))] : []
    const wrong = ids.filter(id => !left.has(id))
    if (wrong.length) throw new Error(`No such chunks, or in another group already: ${wrong.join(', ')}.`)
    // Taken ids go before the next group is checked. With chunks a, b and c, the groups [a, a] and
    // [a, b] fail at the second one, which names a; [a] and [b] pass and leave c.
    for (const id of ids) left.delete(id)
    return { label: label.trim(), rationale: typeof rationale === 'string' ? rationale : '', chunkIds: ids }
  })
  // Groups without chunks are dropped silently, but they still needed a label and counted towards
  // the limit.
  const filled = groups.filter(({ chunkIds }) => chunkIds.length)
  if (!filled.length) throw new Error('Report at least one group with chunks.')
  return { groups: filled, otherChunkIds: [...left] }
}

export function createGroupingTools(deskOf: (threadId: string) => GroupingDesk | undefined): AgentTool[] {
  // Looks up the desk at each call, not when the tools are created. So one set of tools serves all
  // threads, and a call fails once its thread has no desk.
  const at =
    <T>(work: (desk: GroupingDesk, args: Record<string, unknown>) => T) =>
    (callerId: string, args: Record<string, unknown>): T => {
      const desk = deskOf(callerId)
      if (!desk) throw new Error('This pull request is no longer being grouped.')
      return work(desk, args)
    }
  return [
    {
      name: 'list_pull_request_changed_files',
      description: 'Lists the files that the pull request changes.',
      properties: {},
      run: at(({ changes }) => ({ files: changes.files })),
    },
    {
      name: 'list_pull_request_changed_chunks',
      description: 'Lists the chunks: some changed lines in a row, or a whole file.',
      properties: { path: { ...TEXT, description: 'Only those of this file.' } },
      run: at(({ changes: { chunks } }, { path }) => ({
        chunks: path ? chunks.filter(chunk => chunk.path === path) : chunks,
      })),
    },
    {
      name: 'get_pull_request_file_diff',
      description: 'Gives the patch of one changed file.',
      properties: { path: TEXT },
      required: ['path'],
      run: at(async ({ readPatch }, { path }) => ({ diff: await readPatch(String(path)) })),
    },
    {
      name: 'report_grouping_progress',
      description: 'Tells the person how far you are, from 0 to 100.',
      properties: { percent: { type: 'number' } },
      required: ['percent'],
      run: at(() => ({ noted: true })),
    },
    {
      name: 'report_pull_request_semantic_groups',
      description: 'Hands in the groups. Call it exactly once, at the end.',
      properties: {
        groups: {
          type: 'array',
          items: {
            type: 'object',
            properties: { label: TEXT, rationale: TEXT, chunkIds: { type: 'array', items: TEXT } },
            required: ['label', 'rationale', 'chunkIds'],
          },
        },
      },
      required: ['groups'],
      run: at(({ changes, report }, { groups }) => {
        // Throws on bad groups, so `report` only ever receives a complete, checked result.
        const checked = checkGroups(changes.chunks, groups)
        report(checked.groups, checked.otherChunkIds)
        return { recorded: true }
      }),
    },
  ]
}
