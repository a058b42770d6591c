import type { ArtifactDataClause, ArtifactDataQuery } from '@shared/library/artifact-records.ts'

const COMPARED: Readonly<Record<string, string>> = {
  '==': '=',
  '<': '<',
  '<=': '<=',
  '>': '>',
  '>=': '>=',
}
const OPERATORS = [...Object.keys(COMPARED), '!=', 'in'].join(' ')
const MAX_CLAUSES = 50

interface Piece {
  sql: string
  values: unknown[]
}
interface Field {
  value: Piece
  /** Type of the value in JSON, by the name that SQLite has for it. */
  type: Piece
}
const plain = (sql: string): Piece => ({ sql, values: [] })
const COLUMNS: Readonly<Record<string, Field>> = {
  id: { value: plain('id'), type: plain("'text'") },
  createdAtMs: { value: plain('created'), type: plain("'integer'") },
  updatedAtMs: { value: plain('updated'), type: plain("'integer'") },
}

/**
 * Finds the field that a query names. Its name comes from an artifact, so it is only passed as a value, and never becomes a part
 * of the SQL statement.
 */
function findField(name: unknown): Field {
  if (typeof name !== 'string' || !name || /["\\\0]/.test(name))
    throw new Error('A field is named by its key, or by a path such as "address.city".')
  if (Object.hasOwn(COLUMNS, name)) return COLUMNS[name]!
  const path = `$${name
    .split('.')
    .map(key => `."${key}"`)
    .join('')}`
  return {
    value: { sql: 'json_extract(data, ?)', values: [path] },
    type: { sql: 'json_type(data, ?)', values: [path] },
  }
}

function compare({ type, value }: Field, operator: string, wanted: unknown): Piece {
  const ofType = (types: string, more: Piece = plain('')): Piece => ({
    sql: `(coalesce(${type.sql}, 'null') IN (${types})${more.sql})`,
    values: [...type.values, ...more.values],
  })
  const against = { sql: ` AND ${value.sql} ${operator} ?`, values: [...value.values, wanted] }
  if (typeof wanted === 'string') return ofType("'text'", against)
  if (typeof wanted === 'number') return ofType("'integer', 'real'", against)
  if (operator === '=' && wanted === null) return ofType("'null'")
  if (operator === '=' && typeof wanted === 'boolean') return ofType(`'${wanted}'`)
  throw new Error(
    'A document can be compared with a text or a number; with true, false and null only by "==".',
  )
}
function readClause({ field: name, op, value }: ArtifactDataClause): Piece {
  const field = findField(name)
  if (op === 'in') {
    if (!Array.isArray(value)) throw new Error('"in" needs a list of values.')
    const each = value.map(one => compare(field, '=', one))
    return {
      sql: `(${each.map(one => one.sql).join(' OR ') || '0'})`,
      values: each.flatMap(one => one.values),
    }
  }
  if (op === '!=') {
    const same = compare(field, '=', value)
    return { ...same, sql: `NOT ${same.sql}` }
  }
  const operator = typeof op === 'string' && Object.hasOwn(COMPARED, op) ? COMPARED[op] : undefined
  if (!operator) throw new Error(`There is no operator "${String(op)}": use one of ${OPERATORS}.`)
  return compare(field, operator, value)
}

/**
 * Returns the keys by which the results are sorted. The last key is different for each document, so that a cursor marks an exact
 * place.
 */
function readOrder({ orderBy }: ArtifactDataQuery): { keys: Piece[]; isDescending: boolean } {
  if (!orderBy) return { keys: [plain('n')], isDescending: false }
  const { direction = 'asc', field } = orderBy
  if (direction !== 'asc' && direction !== 'desc')
    throw new Error('The direction of an order is "asc" or "desc".')
  const { value } = findField(field)
  // Sorts empty values first, then numbers, and then texts.
  const rank = `CASE typeof(${value.sql}) WHEN 'null' THEN 0 WHEN 'text' THEN 2 ELSE 1 END`
  const keys = [{ ...value, sql: rank }, { ...value, sql: `coalesce(${value.sql}, 0)` }, plain('n')]
  return { keys, isDescending: direction === 'desc' }
}
function readCursor(after: string, length: number): unknown[] {
  try {
    const keys = JSON.parse(Buffer.from(after, 'base64url').toString()) as unknown
    const isSound =
      Array.isArray(keys) &&
      keys.length === length &&
      keys.every(key => ['number', 'string'].includes(typeof key))
    if (isSound) return keys
  } catch {}
  throw new Error('"after" is no cursor of this query: take "next" of its last page.')
}
export const writeCursor = (keys: readonly unknown[]): string =>
  Buffer.from(JSON.stringify(keys)).toString('base64url')

/** Builds the SQL statement for a query. The columns in `keys` make the cursor with which the next page begins. */
export function buildDataQuery(
  artifactId: string,
  collection: string,
  query: ArtifactDataQuery,
): { sql: string; values: unknown[]; keys: string[] } {
  const where = query.where ?? []
  if (!Array.isArray(where) || where.length > MAX_CLAUSES)
    throw new Error(`"where" is a list of at most ${MAX_CLAUSES} clauses.`)
  const { isDescending, keys } = readOrder(query)
  const conditions: Piece[] = [
    { sql: 'artifact = ? AND collection = ?', values: [artifactId, collection] },
    ...where.map(readClause),
  ]
  if (query.after !== undefined && query.after !== null)
    conditions.push({
      sql: `(${keys.map(key => key.sql).join()}) ${isDescending ? '<' : '>'} (${keys.map(() => '?').join()})`,
      values: [...keys.flatMap(key => key.values), ...readCursor(query.after, keys.length)],
    })
  const names = keys.map((_, index) => `key${index}`)
  return {
    sql: `SELECT *, ${keys.map((key, index) => `${key.sql} AS ${names[index]}`).join()}
      FROM artifact_doc WHERE ${conditions.map(condition => condition.sql).join(' AND ')}
      ORDER BY ${names.map(name => `${name} ${isDescending ? 'DESC' : 'ASC'}`).join()}`,
    values: [...keys.flatMap(key => key.values), ...conditions.flatMap(condition => condition.values)],
    keys: names,
  }
}
