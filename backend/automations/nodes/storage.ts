/*
 * Keeps data beyond a single run, as rows in named collections and as values under keys. Both
 * steps open the stored values over the same documents of the database, pick the call by the
 * node's operation, and pass its result to `keep`.
 */
import type { storageNodes as known } from '@shared/automations/nodes/storage.ts'
import {
  filledJson,
  filledObject,
  filledText,
  keep,
  numberField,
  type RunNode,
  type StepsOf,
} from '../run-context.ts'
import { openStoredValues } from '../stored-values.ts'

const database: RunNode = context => {
  const collection = filledText(context, 'collection').trim()
  if (!collection) throw new Error('There is no collection.')
  const stored = openStoredValues(context.backend.database.documents)
  const { operation } = context.node.data
  // An insert returns early, because it needs neither a filter nor a limit.
  if (operation === 'insert')
    return keep(context, stored.insertRow(collection, filledObject(context, 'document')))
  const filter = filledObject(context, 'filter')
  // `numberField` can give null for no limit, which the calls below take as undefined.
  const limit = numberField(context, 'limit') ?? undefined
  if (operation === 'delete') return keep(context, stored.deleteRows(collection, filter, limit))
  if (operation === 'update')
    return keep(context, stored.updateRows(collection, filter, filledObject(context, 'patch'), limit))
  // Any other operation just finds rows and changes nothing.
  return keep(context, stored.findRows(collection, filter, limit))
}

const storage: RunNode = context => {
  const stored = openStoredValues(context.backend.database.documents)
  const { operation } = context.node.data
  // Listing takes a prefix, which may be empty, so it comes before the check for a key.
  if (operation === 'list') return keep(context, stored.listValues(filledText(context, 'prefix')))
  const key = filledText(context, 'key').trim()
  if (!key) throw new Error('There is no key.')
  if (operation === 'set') {
    const value = filledJson(context, 'value')
    stored.setValue(key, value)
    return keep(context, value)
  }
  // Read before deleting, so a delete outputs the value it removed. Other operations just read.
  const before = stored.getValue(key)
  if (operation === 'delete') stored.deleteValue(key)
  return keep(context, before)
}

export const storageNodes: StepsOf<typeof known> = {
  userDatabaseAction: database,
  kvStorageAction: storage,
} satisfies Record<string, RunNode>
