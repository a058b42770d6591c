import { randomUUID } from 'node:crypto'
import { isPlainRecord } from '@shared/value-coercers.ts'
import type { Documents } from '../storage/documents.ts'

type Fields = Record<string, unknown>
export type StoredRow = Fields & { id: string }
interface StoredValue {
  key: string
  value: unknown
}

const VALUES = 'automation-value'
const MAX_ROWS = 100
const kindOf = (collection: string) => `automation-row:${collection}`
const at = (row: unknown, path: string): unknown =>
  path.split('.').reduce<unknown>((value, key) => (isPlainRecord(value) ? value[key] : undefined), row)

/** Data that automations keep from one run to the next. These are single values, each with a name, and collections of records. */
export function openStoredValues(documents: Documents) {
  const findRows = (collection: string, filter: Fields, limit = MAX_ROWS): StoredRow[] =>
    documents
      .list<StoredRow>(kindOf(collection))
      .filter(row =>
        Object.entries(filter).every(
          ([path, value]) => JSON.stringify(at(row, path)) === JSON.stringify(value),
        ),
      )
      .slice(0, limit)
  return {
    listValues: (prefix = ''): StoredValue[] =>
      documents.list<StoredValue>(VALUES).filter(({ key }) => key.startsWith(prefix)),
    getValue: (key: string): unknown => documents.get<StoredValue>(VALUES, key)?.value ?? null,
    setValue: (key: string, value: unknown): void => documents.put(VALUES, key, { key, value }),
    deleteValue: (key: string): void => documents.delete(VALUES, key),

    findRows,
    insertRow(collection: string, document: Fields): StoredRow {
      const row: StoredRow = { ...document, id: typeof document.id === 'string' ? document.id : randomUUID() }
      if (documents.get(kindOf(collection), row.id)) throw new Error(`There is a document ${row.id} already.`)
      documents.put(kindOf(collection), row.id, row)
      return row
    },
    updateRows(collection: string, filter: Fields, patch: Fields, limit?: number): StoredRow[] {
      const changed = findRows(collection, filter, limit).map(row => ({ ...row, ...patch, id: row.id }))
      for (const row of changed) documents.put(kindOf(collection), row.id, row)
      return changed
    },
    /** Throws if the filter is empty, because that would delete the whole collection. */
    deleteRows(collection: string, filter: Fields, limit?: number): StoredRow[] {
      if (!Object.keys(filter).length)
        throw new Error('A delete needs a filter naming at least one field (a filter is required).')
      const found = findRows(collection, filter, limit)
      for (const { id } of found) documents.delete(kindOf(collection), id)
      return found
    },
  }
}
