import ts from 'typescript'

/** Some makers publish their description only as generated types: this turns them back into one to check against. */
export function describeTypes(text, operations) {
  const source = ts.createSourceFile('types.d.ts', text, ts.ScriptTarget.Latest, true)
  const declared = new Map()
  source.forEachChild(node => {
    if (ts.isInterfaceDeclaration(node) || ts.isTypeAliasDeclaration(node) || ts.isEnumDeclaration(node))
      declared.set(node.name.text, node)
  })
  const wanted = new Set()
  function members(node) {
    const properties = node.members.filter(ts.isPropertySignature)
    const nameOf = property => property.name.text ?? property.name.getText()
    return {
      type: 'object',
      properties: Object.fromEntries(properties.map(property => [nameOf(property), schemaOf(property.type)])),
      required: properties.filter(property => !property.questionToken).map(nameOf),
    }
  }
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
        const name = type.typeName.getText()
        if (!declared.has(name)) return {}
        wanted.add(name)
        return { $ref: `#/components/schemas/${name}` }
      }
      default:
        return {}
    }
  }
  const paths = {}
  function readOperation(node, method, path) {
    const parameter = (...names) =>
      node.type.parameters.find(({ name }) => names.includes(name.getText()))?.type
    const query = parameter('query')
    const body = parameter('body', 'data', 'content')
    const answer = node.type.type.typeArguments?.[0]?.typeArguments?.[0]
    const isMade = method === 'POST' && !path.endsWith('merge')
    const content = schema => ({ content: { 'application/json': { schema } } })
    const isEmpty = !answer || answer.kind === ts.SyntaxKind.VoidKeyword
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
  const missing = operations.filter(operation => {
    const [method, path] = operation.split(' ')
    return !paths[path]?.[method.toLowerCase()]
  })
  if (missing.length) throw new Error(`There are no such operations: ${missing.join(', ')}`)
  const schemas = {}
  // It grows while it is walked.
  for (const name of wanted) {
    const node = declared.get(name)
    if (ts.isInterfaceDeclaration(node)) schemas[name] = members(node)
    else if (ts.isEnumDeclaration(node))
      schemas[name] = { enum: node.members.map(member => member.initializer?.text) }
    else schemas[name] = schemaOf(node.type)
  }
  return { openapi: '3.0.3', paths, components: { schemas } }
}
