import type { LibraryItemOrigin } from '@shared/contract/library.ts'
import type {
  ArtifactDataOp,
  ArtifactDataQuery,
  ArtifactDataWriter,
  LibraryArtifactSummary,
} from '@shared/library/artifact-records.ts'
import { pluralizeCount } from '@shared/count-text.ts'
import { finiteNumberOrUndefined, isPlainRecord } from '@shared/value-coercers.ts'
import type { AgentTool } from '../ai/tools/tool-server.ts'
import { readPlainFileSync } from '../read-plain-file.ts'
import type { ArtifactData } from './artifact-data.ts'
import type { FileChange } from './artifact-files.ts'
import { ARTIFACT_GUIDE } from './artifact-guide.ts'
import type { Artifacts } from './artifacts.ts'

const MAX_READ = 2 * 1024 * 1024
const USUAL_DOCS = 100

export interface ArtifactAsker {
  projectId: string | null
  origin: LibraryItemOrigin
}

const TEXT = { type: 'string' }
const ID = { id: { type: 'string', description: 'As artifact_list gives it.' } }
const FILES = {
  files: {
    type: 'array',
    items: {
      type: 'object',
      properties: { path: TEXT, content: TEXT, encoding: { enum: ['utf8', 'base64'] } },
      required: ['path', 'content'],
    },
  },
}

function readFiles(value: unknown): FileChange[] {
  if (value === undefined) return []
  if (!Array.isArray(value)) throw new Error('"files" is a list of { path, content }.')
  return value.map((file: unknown) => {
    if (!isPlainRecord(file) || typeof file.path !== 'string' || typeof file.content !== 'string')
      throw new Error('Each file has a "path" and a "content", both texts.')
    return {
      path: file.path,
      bytes: Buffer.from(file.content, file.encoding === 'base64' ? 'base64' : 'utf8'),
    }
  })
}
function readName(value: unknown, name: string): string {
  if (typeof value !== 'string') throw new Error(`"${name}" has to be a text.`)
  return value
}
const describe = ({ fileCount, id, projectId, revision, title, type }: LibraryArtifactSummary) => ({
  id,
  type,
  title,
  revision,
  projectId,
  fileCount,
})

export function createArtifactTools(
  artifacts: Artifacts,
  data: ArtifactData,
  describeAsker: (threadId: string) => ArtifactAsker,
  show: (id: string) => void,
  /** Tools that the page carries out. It doesn't know to which project the caller belongs. */
  pageTools: readonly AgentTool[],
): AgentTool[] {
  /** Finds an artifact that `artifact_list` shows to the caller. */
  function find(callerId: string, id: unknown): LibraryArtifactSummary {
    const artifact = artifacts.get(readName(id, 'id'))
    if (artifact.projectId && artifact.projectId !== describeAsker(callerId).projectId)
      throw new Error('This project has no artifact of that id.')
    return artifact
  }
  function readText(id: string, path: string): string {
    const bytes = readPlainFileSync(artifacts.resolve(id, path), MAX_READ)
    if (!bytes) throw new Error(`${path} is too long to be read here.`)
    return bytes.toString()
  }
  function readEdits(id: string, value: unknown): FileChange[] {
    if (value === undefined) return []
    if (!Array.isArray(value)) throw new Error('"edits" is a list of { path, oldText, newText }.')
    const texts = new Map<string, string>()
    for (const edit of value as { path: unknown; oldText: unknown; newText: unknown }[]) {
      const [path, oldText, newText] = (['path', 'oldText', 'newText'] as const).map(key =>
        readName(edit?.[key], key),
      ) as [string, string, string]
      const text = texts.get(path) ?? readText(id, path)
      const parts = text.split(oldText)
      if (!oldText || parts.length !== 2)
        throw new Error(
          `"oldText" has to stand exactly once in ${path}; it stands there ${parts.length - 1} times.`,
        )
      texts.set(path, parts.join(newText))
    }
    return [...texts].map(([path, text]) => ({ path, bytes: Buffer.from(text) }))
  }

  function useData(id: string, args: Record<string, unknown>, writer: ArtifactDataWriter): object {
    const { action, data: given, docId, ops, patch, query } = args
    const collection = readName(args.collection ?? '', 'collection')
    const write = (op: object) => data.write(id, [{ collection, ...op } as ArtifactDataOp], writer)
    switch (action) {
      case 'collections':
        return { collections: data.collections(id) }
      case 'query':
        return data.query(id, collection, { limit: USUAL_DOCS, ...(query as ArtifactDataQuery) })
      case 'get':
        return { doc: data.get(id, collection, readName(docId, 'docId')) }
      case 'set':
        return write({ op: 'set', ...(typeof docId === 'string' && { id: docId }), data: given })
      case 'update':
        return write({ op: 'update', id: docId, patch: patch ?? given })
      case 'delete':
        return write({ op: 'delete', id: docId })
      case 'clear':
      case 'drop':
        return write({ op: action })
      case 'batch':
        if (!Array.isArray(ops)) throw new Error('"ops" is a list of operations.')
        return data.write(id, ops as ArtifactDataOp[], writer)
      default:
        throw new Error('There is no such action.')
    }
  }

  return [
    {
      name: 'artifact_guide',
      description:
        'Tells how artifacts are written: small web pages (tools, reports, lists, boards) that the person keeps and that keep their own data. Read it before you create your first.',
      properties: {},
      run: () => ({ guide: ARTIFACT_GUIDE }),
    },
    {
      name: 'artifact_create',
      description: 'Makes an artifact out of its files, among them index.html.',
      properties: {
        title: TEXT,
        ...FILES,
        open: { type: 'boolean', description: 'Shows it to the person at once.' },
        shared: { type: 'boolean', description: 'True for one that belongs to no project.' },
      },
      required: ['title', 'files'],
      run(callerId, { files, open, shared, title }) {
        const { origin, projectId } = describeAsker(callerId)
        const made = artifacts.create(
          { title, projectId: shared === true ? null : projectId, origin },
          readFiles(files),
        )
        if (open === true) show(made.id)
        return { artifact: describe(made) }
      },
    },
    {
      name: 'artifact_update',
      description: 'Changes files or the title of an artifact. Its data stays, and its open panes follow.',
      properties: {
        ...ID,
        title: TEXT,
        ...FILES,
        edits: {
          type: 'array',
          description: 'Replaces a text that stands once in a file.',
          items: {
            type: 'object',
            properties: { path: TEXT, oldText: TEXT, newText: TEXT },
            required: ['path', 'oldText', 'newText'],
          },
        },
        remove: { type: 'array', items: TEXT, description: 'Paths of files that go.' },
        baseRevision: { type: 'integer', description: 'Refuses when the artifact has a newer one.' },
      },
      required: ['id'],
      run(callerId, { baseRevision, edits, files, id, remove = [], title }) {
        let now = find(callerId, id)
        const key = now.id
        const gone = Array.isArray(remove)
          ? remove.map(path => ({ path: readName(path, 'remove'), bytes: null }))
          : []
        const changes = [...readEdits(key, edits), ...readFiles(files), ...gone]
        const writer = { kind: 'thread', threadId: callerId } as const
        if (changes.length)
          now = artifacts.write(key, changes, { baseRevision: finiteNumberOrUndefined(baseRevision), writer })
        if (title !== undefined && title !== now.title) now = artifacts.rename(key, title)
        return { artifact: describe(now) }
      },
    },
    {
      name: 'artifact_read',
      description: 'Lists the files of an artifact, or reads one of them.',
      properties: { ...ID, path: TEXT },
      required: ['id'],
      run(callerId, { id, path }) {
        const found = find(callerId, id)
        const artifact = describe(found)
        if (path === undefined) return { artifact, files: artifacts.listFiles(found.id) }
        return { artifact, path, content: readText(found.id, readName(path, 'path')) }
      },
    },
    {
      name: 'artifact_list',
      description: 'Lists the artifacts of this project, and those that belong to none.',
      properties: { query: { type: 'string', description: 'Part of the title.' } },
      run(callerId, { query }) {
        const { projectId } = describeAsker(callerId)
        const part = typeof query === 'string' ? query.toLowerCase() : ''
        const found = [
          ...(projectId ? artifacts.list({ kind: 'project', projectId }) : []),
          ...artifacts.list({ kind: 'global' }),
        ]
        return { artifacts: found.filter(({ title }) => title.toLowerCase().includes(part)).map(describe) }
      },
    },
    {
      name: 'artifact_delete',
      description: 'Deletes an artifact with its files and all its data, for good.',
      properties: ID,
      required: ['id'],
      questionFor: (callerId, { id }) => `Delete the artifact "${find(callerId, id).title}" and all its data`,
      run(callerId, { id }) {
        const artifact = describe(find(callerId, id))
        artifacts.delete(artifact.id)
        return { artifact, deleted: true }
      },
    },
    {
      name: 'artifact_data',
      description:
        'Reads and writes the documents that an artifact keeps. "get", "set", "update" and "delete" work on one document, "clear" and "drop" on a collection, "batch" does all its ops or none. The person is asked before something is deleted that you haven\'t written, so delete several documents with one "batch".',
      properties: {
        ...ID,
        action: {
          enum: ['collections', 'query', 'get', 'set', 'update', 'delete', 'clear', 'drop', 'batch'],
        },
        collection: TEXT,
        docId: TEXT,
        data: { type: 'object' },
        query: {
          type: 'object',
          description: '{ where: [{ field, op, value }], orderBy: { field, direction }, limit, after }',
        },
        ops: {
          type: 'array',
          items: { type: 'object' },
          description: '{ op: "set"|"update"|"delete"|"clear"|"drop", collection, id, data or patch }',
        },
      },
      required: ['id', 'action'],
      questionFor(callerId, { action, collection, docId, id, ops }) {
        const steps = [{ op: action, collection }, ...(Array.isArray(ops) ? (ops as ArtifactDataOp[]) : [])]
        const emptied = steps.filter(({ op }) => op === 'clear' || op === 'drop').map(step => step.collection)
        const { title } = find(callerId, id)
        if (emptied.length) return `Delete all data in "${emptied.join('", "')}" of the artifact "${title}"`
        // An agent may delete the records that it has written itself.
        const deleted = steps.filter(({ op }) => op === 'delete')
        const ofOthers = deleted.filter(step => {
          const given = 'id' in step ? step.id : docId
          if (typeof step.collection !== 'string' || typeof given !== 'string') return false
          const writer = data.get(String(id), step.collection, given)?.updatedBy
          return writer && !(writer.kind === 'thread' && writer.threadId === callerId)
        })
        return ofOthers.length
          ? `Delete ${pluralizeCount(ofOthers.length, 'entry', 'entries')} of the artifact "${title}"`
          : undefined
      },
      run(callerId, { id, ...args }) {
        const artifact = describe(find(callerId, id))
        return { artifact, ...useData(artifact.id, args, { kind: 'thread', threadId: callerId }) }
      },
    },
    ...pageTools.map((tool): AgentTool => ({
      ...tool,
      run(callerId, args, signal) {
        find(callerId, args.id)
        return tool.run(callerId, args, signal)
      },
    })),
  ]
}
