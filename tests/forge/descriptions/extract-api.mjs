/**
 * Cuts a full OpenAPI description down to the listed operations. Each one is stripped of
 * documentation and searched for references, and the referenced components are then copied in the
 * same way until no new ones turn up.
 */
const DROPPED = new Set(['examples', 'example', 'externalDocs', 'x-github', 'tags', 'summary'])

/** Removes documentation, but not a property that is named "description". */
function slim(value, inProperties = false) {
  if (Array.isArray(value)) return value.map(item => slim(item))
  if (!value || typeof value !== 'object') return value
  // Keys directly under `properties` are field names, so they are kept whatever they are called;
  // below each field the filter applies again.
  return Object.fromEntries(
    Object.entries(value)
      .filter(
        ([key, item]) =>
          inProperties || !(DROPPED.has(key) || (key === 'description' && typeof item === 'string')),
      )
      .map(([key, item]) => [key, slim(item, key === 'properties' && !inProperties)]),
  )
}

/** Extracts the used operations and their types from a full API description. */
export function extractApi(api, operations) {
  const extract = { openapi: api.openapi, paths: {}, components: {} }
  const references = []
  function follow(value) {
    if (!value || typeof value !== 'object') return
    for (const [key, item] of Object.entries(value))
      if (key === '$ref' && typeof item === 'string') references.push(item)
      else follow(item)
  }
  for (const line of operations) {
    const [method, path] = line.split(/\s+/)
    const found = api.paths[path]?.[method.toLowerCase()]
    if (!found) throw new Error(`There is no such operation: ${line}`)
    const operation = slim(found)
    ;(extract.paths[path] ??= {})[method.toLowerCase()] = operation
    // Follows the slimmed copy, so references in dropped examples bring in nothing.
    follow(operation)
  }
  // The list grows during the iteration.
  for (const reference of references) {
    const [, , kind, name] = reference.split('/')
    // Skips parts already copied, which also ends circular references.
    if (extract.components[kind]?.[name]) continue
    const part = slim(api.components[kind][name])
    ;(extract.components[kind] ??= {})[name] = part
    follow(part)
  }
  return extract
}
