/*
 * Checks a test forge's traffic against an OpenAPI description read from a JSON file. The
 * constructor converts the description to JSON Schema, registers it with two validators and turns
 * each path into a pattern. A caller looks up a route by method and path, then passes it on to
 * have the request checked, the answer completed or the answer checked. Faults are returned as
 * text instead of being thrown, and undefined means that none was found.
 */
import { readFileSync } from 'node:fs'
import { Ajv, type ErrorObject, type ValidateFunction } from 'ajv'

export type Json = null | boolean | number | string | Json[] | { [key: string]: Json | undefined }
type Part = Record<string, unknown>
/**
 * Names only the keywords that this code reads itself; others remain reachable through `Part` and
 * are left to the validator.
 */
interface Schema extends Part {
  $ref?: string
  type?: string
  anyOf?: Schema[]
  allOf?: Schema[]
  enum?: Json[]
  items?: Schema
  properties?: Record<string, Schema>
  required?: string[]
}
interface Content extends Part {
  required?: boolean
  content?: Record<string, { schema?: Schema }>
}
interface Operation {
  parameters?: Part[]
  requestBody?: Content
  responses: Record<string, Content>
}
export interface Route {
  method: string
  path: string
  operation: Operation
}
export type FoundRoute = Route & { params: Record<string, string> }

/** OpenAPI's "nullable", and "oneOf" with overlapping types, must be converted for JSON Schema. */
function toJsonSchema(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(toJsonSchema)
  if (!value || typeof value !== 'object') return value
  // `{ type: 'string', nullable: true }` becomes `{ anyOf: [{ type: 'string' }, { type: 'null' }]
  // }`. Renaming `oneOf` matters for overlaps: the value 1 fits both integer and number, which
  // `oneOf` would reject.
  const { nullable, ...rest } = value as Part
  const plain = Object.fromEntries(
    Object.entries(rest).map(([key, item]) => [key === 'oneOf' ? 'anyOf' : key, toJsonSchema(item)]),
  )
  return nullable === true ? { anyOf: [plain, { type: 'null' }] } : plain
}
/**
 * Schemas are compiled one at a time, where a reference starting with `#` would point into the
 * fragment itself. `#/components/schemas/User` becomes `api#/components/schemas/User`, which
 * resolves in the document registered under the id `api`.
 */
const pointToApi = (value: unknown): unknown => {
  if (Array.isArray(value)) return value.map(pointToApi)
  if (!value || typeof value !== 'object') return value
  return Object.fromEntries(
    Object.entries(value).map(([key, item]) => [
      key,
      key === '$ref' ? `api${item as string}` : pointToApi(item),
    ]),
  )
}
/**
 * Keeps at most four errors, so that a badly mismatched body still gives a readable message.
 */
const say = (errors: readonly ErrorObject[] | null | undefined) =>
  (errors ?? [])
    .slice(0, 4)
    .map(error => `${error.instancePath || '/'} ${error.message} ${JSON.stringify(error.params)}`)
    .join('; ')
const JSON_TYPE = 'application/json'

/** A forge's published API description, against which requests and responses are checked. */
export class ApiDescription {
  private readonly api: Part & { paths: Record<string, Record<string, Operation>> }
  /**
   * Nothing is coerced here: the string "1" fails where a body needs a number.
   */
  private readonly exact = new Ajv({ strict: false, validateFormats: false, allErrors: true })
  /** Query parameters are strings. */
  private readonly lenient = new Ajv({ strict: false, validateFormats: false, coerceTypes: true })
  /**
   * Both validators share this map, so a key must identify the validator as well as the schema.
   * The suffixes for query, body and status keep them apart.
   */
  private readonly compiled = new Map<string, ValidateFunction>()
  private readonly routes: (Route & { match: RegExp })[]

  constructor(file: string) {
    this.api = toJsonSchema(JSON.parse(readFileSync(file, 'utf8'))) as typeof this.api
    // Both validators need the whole description, since the schemas compiled later refer to it.
    for (const one of [this.exact, this.lenient]) one.addSchema({ $id: 'api', ...this.api })
    // Every key below a path is taken as a method, and the order of the description decides which
    // of several matching routes wins.
    this.routes = Object.entries(this.api.paths).flatMap(([path, methods]) =>
      Object.entries(methods).map(([method, operation]) => ({
        method: method.toUpperCase(),
        path,
        operation,
        // Refs and file paths contain slashes.
        match: new RegExp(
          `^${path.replace(/\{(\w+)\}/g, (_, name: string) => (name === 'ref' ? `(?<${name}>.+)` : `(?<${name}>[^/]+)`))}$`,
        ),
      })),
    )
  }

  private compile(ajv: Ajv, key: string, schema: unknown): ValidateFunction {
    const found = this.compiled.get(key) ?? ajv.compile(pointToApi(schema) as object)
    this.compiled.set(key, found)
    return found
  }
  private deref<T extends Part>(part: T | undefined): T | undefined {
    // Follows `#/components/schemas/User` by dropping `#/` and stepping through the three keys.
    // Only one reference is followed; a part without one is returned unchanged.
    if (typeof part?.$ref !== 'string') return part
    return part.$ref
      .slice(2)
      .split('/')
      .reduce<unknown>((at, key) => (at as Part)[key], this.api) as T
  }

  /**
   * Expects the path still encoded and without its query. Values are decoded only after matching,
   * so `a%2Fb` counts as one segment and yields the parameter `a/b`.
   */
  find(method: string, path: string): FoundRoute | undefined {
    for (const route of this.routes) {
      const groups = route.method === method ? route.match.exec(path) : null
      if (groups)
        return {
          ...route,
          params: Object.fromEntries(
            Object.entries(groups.groups ?? {}).map(([key, value]) => [key, decodeURIComponent(value)]),
          ),
        }
    }
    return undefined
  }

  /** The first error in a request, if any. */
  requestFault({ method, path, operation }: Route, query: URLSearchParams, body: Json | undefined) {
    const name = `${method} ${path}`
    const parameters = (operation.parameters ?? []).map(part => this.deref(part)!)
    for (const [key, value] of query) {
      const parameter = parameters.find(known => known.in === 'query' && known.name === key)
      if (!parameter) return `${name}: unknown query parameter ${key}`
      // Ajv writes a coerced value back into its parent object, hence the wrapper. For an integer
      // parameter, "20" passes as 20 while "x" is reported.
      const schema = { type: 'object', properties: { value: parameter.schema } }
      const check = this.compile(this.lenient, `${name} ?${key}`, schema)
      if (!check({ value })) return `${name}: ?${key} ${say(check.errors)}`
    }
    const wanted = this.deref(operation.requestBody)
    // Only undefined means that there is no body; null counts as one and is a fault here.
    if (!wanted) return body === undefined ? undefined : `${name}: takes no body`
    if (body === undefined) return wanted.required ? `${name}: needs a body` : undefined
    const schema = wanted.content?.[JSON_TYPE]?.schema
    const check = this.compile(this.exact, `${name} body`, schema)
    if (!check(body)) return `${name}: body ${say(check.errors)}`
    // Unknown fields are errors, although the forge ignores them.
    const known = this.deref(schema)?.properties
    // Looks at the body's top level only, and only if its schema lists properties directly rather
    // than through `anyOf` or `allOf`.
    const odd =
      known && body && typeof body === 'object' && !Array.isArray(body)
        ? Object.keys(body).find(key => !(key in known))
        : undefined
    return odd ? `${name}: body has an unknown field ${odd}` : undefined
  }

  private answerSchema({ operation }: Route, status: number): Schema | undefined {
    return this.deref(operation.responses[status])?.content?.[JSON_TYPE]?.schema
  }
  /** The first difference between our response and the description. */
  answerFault(route: Route, status: number, body: unknown): string | undefined {
    const name = `${route.method} ${route.path}`
    if (!route.operation.responses[status]) return `${name}: never answers ${status}`
    const schema = this.answerSchema(route, status)
    // A status described without a JSON schema must be answered without a body.
    if (!schema) return body === undefined ? undefined : `${name}: ${status} has no body`
    const check = this.compile(this.exact, `${name} ${status}`, schema)
    return check(body) ? undefined : `${name} ${status}: ${say(check.errors)}`
  }
  /** Adds required fields that the tests don't use, with recognizable placeholder values. */
  complete(route: Route, status: number, given: unknown): unknown {
    // An undefined answer stays undefined, so an empty response isn't turned into an object.
    const schema = this.answerSchema(route, status)
    return schema && given !== undefined ? this.fill(schema, given) : given
  }
  private fill(reference: Schema | undefined, value: unknown): unknown {
    // Given values win over placeholders: if `id` (integer) and `title` are required, `{ title:
    // 'A' }` becomes `{ title: 'A', id: 0 }`.
    const schema = this.deref(reference) ?? {}
    const choices = schema.anyOf ?? schema.allOf
    if (choices && !schema.properties) {
      if (value === null || (value === undefined && choices.some(choice => choice.type === 'null')))
        return null
      // Each part of `allOf` fills the result of the previous one, so their required fields add
      // up. For `anyOf`, the first choice that isn't null is used, whatever the value looks like.
      if (schema.allOf) return choices.reduce<unknown>((filled, choice) => this.fill(choice, filled), value)
      return this.fill(
        choices.find(choice => choice.type !== 'null'),
        value,
      )
    }
    if (schema.type === 'array')
      return Array.isArray(value) ? value.map(item => this.fill(schema.items, item)) : (value ?? [])
    if (schema.type === 'object' || schema.properties) {
      // A null or scalar in place of an object is passed on as it is, so filling doesn't hide the
      // mismatch.
      if (value !== undefined && (value === null || typeof value !== 'object')) return value
      const filled: Part = { ...(value as Part) }
      // Absent optional fields are left out, which also stops the recursion for types that refer
      // to themselves through such a field.
      for (const [key, part] of Object.entries(schema.properties ?? {}))
        if (key in filled || schema.required?.includes(key)) filled[key] = this.fill(part, filled[key])
      return filled
    }
    if (value !== undefined) return value
    if (schema.enum) return schema.enum[0]
    return { string: 'unset', integer: 0, number: 0, boolean: false }[schema.type ?? ''] ?? null
  }
}
