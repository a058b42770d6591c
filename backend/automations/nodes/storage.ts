import type { storageNodes as known } from '@shared/automations/nodes/storage.ts'
import { randomUUID } from 'node:crypto'
import { isPlainRecord } from '@shared/value-coercers.ts'
import {
  filledJson,
  filledText,
  keep,
  type NodeContext,
  numberField,
  type RunNode,
  type StepsOf,
} from '../run-context.ts'

type Row = Record<string, unknown> & { id: string }

const at = (row: unknown, path: string): unknown =>
  path.split('.').reduce<unknown>((value, key) => (isPlainRecord(value) ? value[key] : undefined), row)
function requireObject(context: NodeContext, field: string): Record<string, unknown> {
  const value = filledJson(context, field) ?? {}
  if (!isPlainRecord(value)) throw new Error(`“${field}” must be a JSON object.`)
  return value
}

const database: RunNode = context => {
  const collection = filledText(context, 'collection').trim()
  if (!collection) throw new Error('There is no collection.')
  const { documents } = context.backend.database
  const kind = `automation-row:${collection}`
  const { operation } = context.node.data
  if (operation === 'insert') {
    const document = requireObject(context, 'document')
    const row: Row = { ...document, id: typeof document.id === 'string' ? document.id : randomUUID() }
    if (documents.get(kind, row.id)) throw new Error(`There is a document ${row.id} already.`)
    documents.put(kind, row.id, row)
    return keep(context, row)
  }
  const filter = Object.entries(requireObject(context, 'filter'))
  // Looked at once the values stand in it: an empty one would empty the collection.
  if (operation === 'delete' && !filter.length)
    throw new Error('A delete needs a filter naming at least one field (a filter is required).')
  const found = documents
    .list<Row>(kind)
    .filter(row => filter.every(([path, value]) => JSON.stringify(at(row, path)) === JSON.stringify(value)))
    .slice(0, numberField(context, 'limit') ?? 100)
  if (operation === 'delete') for (const { id } of found) documents.delete(kind, id)
  if (operation !== 'update') return keep(context, found)
  const patch = requireObject(context, 'patch')
  const changed = found.map(row => ({ ...row, ...patch, id: row.id }))
  for (const row of changed) documents.put(kind, row.id, row)
  return keep(context, changed)
}

const KIND = 'automation-value'
const storage: RunNode = context => {
  const { documents } = context.backend.database
  const { operation } = context.node.data
  if (operation === 'list') {
    const prefix = filledText(context, 'prefix')
    const entries = documents.list<{ key: string; value: unknown }>(KIND)
    return keep(
      context,
      entries.filter(({ key }) => key.startsWith(prefix)),
    )
  }
  const key = filledText(context, 'key').trim()
  if (!key) throw new Error('There is no key.')
  const known = documents.get<{ value: unknown }>(KIND, key)?.value ?? null
  if (operation === 'delete') documents.delete(KIND, key)
  if (operation !== 'set') return keep(context, known)
  const value = filledJson(context, 'value')
  documents.put(KIND, key, { key, value })
  return keep(context, value)
}

export const storageNodes: StepsOf<typeof known> = {
  userDatabaseAction: database,
  kvStorageAction: storage,
} satisfies Record<string, RunNode>
