import { randomUUID } from 'node:crypto'
import type { GitCommitSplitPlan } from '@shared/contract/commit-split.ts'
import type { AgentTool } from '../../ai/tools/tool-server.ts'
import type { SplitChanges } from './split-changes.ts'

export interface SplitDesk {
  commits: GitCommitSplitPlan['commits']
  readChanges: () => Promise<SplitChanges>
  readPatch: (path: string) => Promise<string>
  note: (activity: string, commits?: GitCommitSplitPlan['commits']) => void
  finish: () => void
}

const TEXT = { type: 'string' }
const LIST = { type: 'array', items: TEXT }
const textsOf = (value: unknown): string[] => (Array.isArray(value) ? [...new Set(value.map(String))] : [])

export function createSplitTools(deskOf: (threadId: string) => SplitDesk | undefined): AgentTool[] {
  const at =
    <T>(work: (desk: SplitDesk, args: Record<string, unknown>) => T) =>
    (callerId: string, args: Record<string, unknown>): T => {
      const desk = deskOf(callerId)
      if (!desk) throw new Error('These changes are no longer being split.')
      return work(desk, args)
    }
  const openChunks = async ({ commits, readChanges }: SplitDesk) => {
    const taken = new Set(commits.flatMap(({ chunkIds }) => chunkIds))
    return (await readChanges()).chunks.filter(({ id }) => !taken.has(id)).map(({ id }) => id)
  }
  const find = ({ commits }: SplitDesk, id: unknown) => {
    const commit = commits.find(known => known.id === id)
    if (!commit) throw new Error(`There is no commit ${String(id)} in the plan.`)
    return commit
  }
  return [
    {
      name: 'list_changed_files',
      description: 'Lists the changed files, each with the ids of its chunks.',
      properties: {},
      run: at(async ({ note, readChanges }) => {
        note('Listing changed files')
        const { chunks, files } = await readChanges()
        const idsByPath = new Map(files.map(({ path }) => [path, [] as string[]]))
        for (const { id, path } of chunks) idsByPath.get(path)?.push(id)
        return {
          files: files.map(({ additions, deletions, kind, path, previousPath }) => ({
            path,
            ...(previousPath && { previousPath }),
            kind,
            additions,
            deletions,
            chunkIds: idsByPath.get(path)!,
          })),
        }
      }),
    },
    {
      name: 'list_changed_chunks',
      description:
        'Lists the chunks, the smallest parts that a commit can take: some lines in a row, or a whole file.',
      properties: { path: { ...TEXT, description: 'Only those of this file.' } },
      run: at(async ({ note, readChanges }, { path }) => {
        note('Listing changed chunks')
        const { chunks } = await readChanges()
        return { chunks: path ? chunks.filter(chunk => chunk.path === path) : chunks }
      }),
    },
    {
      name: 'get_file_diff',
      description: 'Gives the patch of one changed file.',
      properties: { path: TEXT },
      required: ['path'],
      run: at(async ({ note, readPatch }, { path }) => {
        note(`Reading ${String(path)}`)
        return { diff: await readPatch(String(path)) }
      }),
    },
    {
      name: 'get_commit_plan',
      description:
        'Gives the plan by which the uncommitted changes of this folder become a series of commits, and the chunks that are in none.',
      properties: {},
      run: at(async desk => {
        desk.note('Reading the plan')
        return { commits: desk.commits, openChunkIds: await openChunks(desk) }
      }),
    },
    {
      name: 'commit',
      description: 'Adds a commit to the end of the plan. A chunk that was in another one moves here.',
      properties: {
        message: { ...TEXT, description: 'The subject; after an empty line the body, where one is needed.' },
        chunkIds: LIST,
      },
      required: ['message', 'chunkIds'],
      run: at(async (desk, { chunkIds, message }) => {
        const known = new Set((await desk.readChanges()).chunks.map(({ id }) => id))
        const ids = textsOf(chunkIds)
        const unknown = ids.filter(id => !known.has(id))
        if (unknown.length) throw new Error(`There are no chunks ${unknown.join(', ')}.`)
        if (!ids.length || !String(message).trim()) throw new Error('A commit needs a message and chunks.')
        const id = randomUUID().slice(0, 8)
        const others = desk.commits.map(commit => ({
          ...commit,
          chunkIds: commit.chunkIds.filter(taken => !ids.includes(taken)),
        }))
        const kept = others.filter(commit => commit.chunkIds.length)
        desk.note('Writing a commit', [...kept, { id, message: String(message).trim(), chunkIds: ids }])
        return { id, openChunkIds: await openChunks(desk) }
      }),
    },
    {
      name: 'remove_commit',
      description: 'Takes a commit out of the plan; its chunks are in none then.',
      properties: { id: TEXT },
      required: ['id'],
      run: at((desk, { id }) => {
        const gone = find(desk, id)
        desk.note(
          'Removing a commit',
          desk.commits.filter(commit => commit.id !== gone.id),
        )
      }),
    },
    {
      name: 'reorder_commits',
      description: 'Puts the commits into another order: all ids, the first commit first.',
      properties: { ids: LIST },
      required: ['ids'],
      run: at((desk, { ids }) => {
        const commits = textsOf(ids).map(id => find(desk, id))
        if (commits.length !== desk.commits.length) throw new Error('Name every commit of the plan once.')
        desk.note('Reordering commits', commits)
      }),
    },
    {
      name: 'finish_commit_plan',
      description: 'Hands in the plan. Call it once, when every chunk that belongs into a commit is in one.',
      properties: {},
      run: at(desk => {
        if (!desk.commits.length) throw new Error('The plan has no commits yet.')
        desk.note('Finishing the plan')
        desk.finish()
        return { recorded: true }
      }),
    },
  ]
}
