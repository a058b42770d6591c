import type { ClientToolConfirmation } from '@shared/contract/assistant.ts'
import { isPlainRecord, trimmedText } from '@shared/value-coercers.ts'
import { openStoredValues } from '../automations/stored-values.ts'
import type { Backend } from '../service.ts'

type Input = Record<string, unknown>
function requireText(input: Input, name: string): string {
  const text = trimmedText(input[name])
  if (!text) throw new Error(`${name} is required.`)
  return text
}
function recordOf(input: Input, name: string): Input {
  const value = input[name] ?? {}
  if (!isPlainRecord(value)) throw new Error(`${name} must be a JSON object.`)
  return value
}

/**
 * Lets Orvo's assistant use the data that automations have stored. It may add to them. Before it changes or deletes anything, it
 * has to ask.
 */
export function createAutomationStorage(backend: Pick<Backend, 'database'>) {
  const stored = () => openStoredValues(backend.database.documents)

  /** Returns the values that a change would replace or delete. */
  function findAffected(input: Input): unknown[] {
    if (input.store === 'kv') {
      const value = stored().getValue(requireText(input, 'key'))
      return value === null ? [] : [value]
    }
    if (input.operation === 'insert') return []
    return stored().findRows(requireText(input, 'collection'), recordOf(input, 'filter'))
  }
  function write(input: Input): Input {
    const values = stored()
    const operation = requireText(input, 'operation')
    if (input.store === 'kv') {
      const key = requireText(input, 'key')
      if (operation === 'delete') values.deleteValue(key)
      else if (operation === 'set') values.setValue(key, input.value ?? null)
      else throw new Error('operation must be "set" or "delete" for a single value.')
      return { written: { key, operation } }
    }
    const collection = requireText(input, 'collection')
    if (operation === 'insert') return { inserted: values.insertRow(collection, recordOf(input, 'document')) }
    const filter = recordOf(input, 'filter')
    if (operation === 'update')
      return { updated: values.updateRows(collection, filter, recordOf(input, 'patch')) }
    if (operation === 'delete') return { deleted: values.deleteRows(collection, filter).length }
    throw new Error('operation must be "insert", "update" or "delete" for a collection.')
  }

  return {
    read(input: Input): Input {
      const values = stored()
      if (input.store !== 'kv')
        return { documents: values.findRows(requireText(input, 'collection'), recordOf(input, 'filter')) }
      if (trimmedText(input.key)) return { value: values.getValue(trimmedText(input.key)) }
      return { values: values.listValues(trimmedText(input.prefix)) }
    },
    describeWrite(input: Input): ClientToolConfirmation | null {
      const affected = findAffected(input)
      if (!affected.length) return null
      const place = trimmedText(input.key) || trimmedText(input.collection)
      const verb = input.operation === 'delete' ? 'Delete' : 'Overwrite'
      const next = input.store === 'kv' ? input.value : input.patch
      return {
        title: `${verb} what automations keep in "${place}"?`,
        summary: 'What is there now can’t be brought back.',
        details: [
          { label: 'Now', value: affected.map(one => JSON.stringify(one)).join('\n') },
          ...(verb === 'Overwrite' ? [{ label: 'Then', value: JSON.stringify(next ?? null) }] : []),
        ],
        technicalInput: input,
        precondition: { affected: JSON.stringify(affected) },
      }
    },
    runWrite(input: Input, precondition: Input | null): Input {
      const affected = findAffected(input)
      if (affected.length && precondition?.affected !== JSON.stringify(affected))
        throw new Error('The stored data changed meanwhile, and nothing was written. Read it again first.')
      return write(input)
    },
  }
}
