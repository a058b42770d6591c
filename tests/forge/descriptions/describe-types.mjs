import ts from 'typescript'

/**
 * The last argument sets parent links, which `getText` needs to find the source text of a node.
 */
const parse = text => ts.createSourceFile('types.d.ts', text, ts.ScriptTarget.Latest, true)
const lowerFirst = name => name[0].toLowerCase() + name.slice(1)

/** Reads type declarations; if several files declare a name, the first one counts. */
function readTypes(sources, isClosed = false) {
  const declared = new Map()
  for (const source of sources)
    source.forEachChild(node => {
      if (ts.isInterfaceDeclaration(node) || ts.isTypeAliasDeclaration(node) || ts.isEnumDeclaration(node))
        if (!declared.has(node.name.text)) declared.set(node.name.text, node)
    })
  // Names get in when something refers to them, so unused declarations don't reach the output.
  const wanted = new Set()
  // Reduces a qualified name such as `Core.Team` to `Team`, because declarations are indexed
  // without their namespace.
  const lastName = node => (node.right ?? node.name ?? node).getText()
  // Ancestors come first, so a property that is declared again further down overwrites the
  // inherited one. Parents that aren't declared in the sources add nothing.
  const inherited = node =>
    (node.heritageClauses ?? [])
      .flatMap(({ types }) => types)
      .flatMap(({ expression }) => declared.get(lastName(expression)) ?? [])
      .flatMap(parent => [...inherited(parent), ...parent.members])
  function members(node) {
    // `{ id: number; title?: string }` gives both properties but requires only `id`. With
    // `isClosed`, unknown fields are forbidden, except in a record without properties, which stays
    // open.
    const properties = [...inherited(node), ...node.members].filter(ts.isPropertySignature)
    const nameOf = property => property.name.text ?? property.name.getText()
    return {
      type: 'object',
      ...(isClosed && properties.length && { additionalProperties: false }),
      properties: Object.fromEntries(properties.map(property => [nameOf(property), schemaOf(property.type)])),
      required: properties.filter(property => !property.questionToken).map(nameOf),
    }
  }
  // Types that aren't handled, or are missing, become `{}`, which accepts any value.
  function schemaOf(type) {
    switch (type?.kind) {
      case ts.SyntaxKind.StringKeyword:
        return { type: 'string' }
      case ts.SyntaxKind.NumberKeyword:
        return { type: 'number' }
      case ts.SyntaxKind.BooleanKeyword:
        return { type: 'boolean' }
      case ts.SyntaxKind.ArrayType:
        return { type: 'array', items: schemaOf(type.elementType) }
      case ts.SyntaxKind.LiteralType:
        return { enum: [type.literal.text] }
      case ts.SyntaxKind.UnionType:
        return { anyOf: type.types.map(schemaOf) }
      case ts.SyntaxKind.TypeLiteral:
        return members(type)
      case ts.SyntaxKind.TypeReference: {
        const name = lastName(type.typeName)
        // JSON has no dates, so they are described as strings.
        if (name === 'Date') return { type: 'string' }
        if (!declared.has(name)) return {}
        // Must accompany the reference, or its target would be missing from the components.
        wanted.add(name)
        return { $ref: `#/components/schemas/${name}` }
      }
      default:
        return {}
    }
  }
  function schemas() {
    const found = {}
    // The set grows during the iteration.
    for (const name of wanted) {
      // Converting a declaration can add further names to the set. A name already in it isn't
      // added again, so types that refer to each other still come to an end.
      const node = declared.get(name)
      if (ts.isInterfaceDeclaration(node)) found[name] = members(node)
      else if (ts.isEnumDeclaration(node))
        found[name] = {
          // Enums with numbers are transmitted by name.
          enum: node.members.map(({ name: member, initializer }) =>
            initializer && !ts.isNumericLiteral(initializer)
              ? initializer.text
              : lowerFirst(member.getText()),
          ),
        }
      else found[name] = schemaOf(node.type)
    }
    return found
  }
  return { schemaOf, schemas, declared, members, use: name => wanted.add(name) }
}

/** For forges that publish only types: the operations are listed beside this file. */
export function describeRecords(texts, operations) {
  const types = readTypes(texts.map(parse), true)
  const refer = name => {
    // A misspelled record stops the run instead of leaving a dangling reference.
    if (!types.declared.has(name)) throw new Error(`There is no such record: ${name}`)
    types.use(name)
    return { $ref: `#/components/schemas/${name}` }
  }
  const content = schema => ({ content: { 'application/json': { schema } } })
  const paths = {}
  for (const line of operations) {
    // `GET /items ?top&search:Criteria > Item[]` gives the query `top&search:Criteria`, the answer
    // `Item` and the list mark; `< Name` would add a body. The body `Nothing` stands for one of
    // any content. An unreadable line leaves `method` undefined.
    const [, method, path, query = '', body, answer, list] =
      /^(\w+) (\S+)(?: \?(\S+))?(?: < (\w+))?(?: > (\w+)(\[\])?)?$/.exec(line) ?? []
    if (!method) throw new Error(`This line can't be read: ${line}`)
    // `search:Criteria` expands to one parameter for each field of that record, such as
    // `search.status`. `api-version` is allowed for every operation.
    const names = ['api-version', ...query.split('&').filter(Boolean)].flatMap(name => {
      const [group, record] = name.split(':')
      return record
        ? Object.entries(types.members(types.declared.get(record)).properties).map(([key, schema]) => ({
            name: `${group}.${key}`,
            schema,
          }))
        : [{ name, schema: {} }]
    })
    const schema = answer && refer(answer)
    ;(paths[path] ??= {})[method.toLowerCase()] = {
      parameters: names.map(parameter => ({ in: 'query', ...parameter })),
      ...(body && { requestBody: { required: true, ...content(body === 'Nothing' ? {} : refer(body)) } }),
      responses: {
        200: schema
          ? content(
              list ? { type: 'object', properties: { value: { type: 'array', items: schema } } } : schema,
            )
          : {},
      },
    }
  }
  // Evaluated after the loop, when every operation has registered its records.
  return { openapi: '3.0.3', paths, components: { schemas: types.schemas() } }
}

/** Converts generated types back into an API description, for forges that publish only those. */
export function describeTypes(text, operations) {
  const source = parse(text)
  const { schemaOf, schemas } = readTypes([source])
  const paths = {}
  function readOperation(node, method, path) {
    const parameter = (...names) =>
      node.type.parameters.find(({ name }) => names.includes(name.getText()))?.type
    const query = parameter('query')
    const body = parameter('body', 'data', 'content')
    // Unwraps two layers of type arguments: `Promise<Reply<Issue>>` gives `Issue`.
    const answer = node.type.type.typeArguments?.[0]?.typeArguments?.[0]
    const isMade = method === 'POST' && !path.endsWith('merge')
    const content = schema => ({ content: { 'application/json': { schema } } })
    const isEmpty = !answer || answer.kind === ts.SyntaxKind.VoidKeyword
    // The status is derived from the method: 201 for POST, 204 for DELETE, otherwise 200. A POST
    // whose path ends in `merge` creates nothing and gets 200.
    const status = isMade ? 201 : method === 'DELETE' ? 204 : 200
    ;(paths[path] ??= {})[method.toLowerCase()] = {
      parameters:
        query && ts.isTypeLiteralNode(query)
          ? query.members.map(member => ({
              in: 'query',
              name: member.name.getText(),
              schema: schemaOf(member.type),
            }))
          : [],
      ...(body && { requestBody: content(schemaOf(body)) }),
      responses: { [status]: isEmpty ? {} : content(schemaOf(answer)) },
    }
  }
  ;(function walk(node) {
    const comment = ts
      .getJSDocCommentsAndTags(node)
      .map(part => part.getText())
      .join('\n')
    const [, method, path] = /@request (\w+):(\S+)/.exec(comment) ?? []
    const isMember = ts.isPropertySignature(node) || ts.isPropertyDeclaration(node)
    if (isMember && operations.includes(`${method} ${path}`)) readOperation(node, method, path)
    node.forEachChild(walk)
  })(source)
  // A listed operation that the walk didn't find would otherwise be silently absent from the
  // description.
  const missing = operations.filter(operation => {
    const [method, path] = operation.split(' ')
    return !paths[path]?.[method.toLowerCase()]
  })
  if (missing.length) throw new Error(`There are no such operations: ${missing.join(', ')}`)
  return { openapi: '3.0.3', paths, components: { schemas: schemas() } }
}
