/*
 * Reduces a GraphQL schema to what a set of queries needs. Each query is validated and walked with
 * type information, noting the types and fields it touches. Two further passes add what a valid
 * schema requires, and the remaining types are printed without descriptions. The passes rely on
 * sets that grow while they are iterated.
 */
import {
  buildSchema,
  getNamedType,
  GraphQLInterfaceType,
  GraphQLObjectType,
  isInputObjectType,
  isInterfaceType,
  isObjectType,
  isUnionType,
  parse,
  printType,
  specifiedScalarTypes,
  TypeInfo,
  validate,
  visit,
  visitWithTypeInfo,
} from 'graphql'

/** Extracts the parts of a GraphQL schema that our queries use, and reports invalid queries. */
export function extractSchema(text, questions) {
  const schema = buildSchema(text, { assumeValidSDL: true })
  const fieldsOf = new Map()
  const types = new Set()
  function note(type) {
    // Strips lists and non-null marks, so `[Issue!]!` is noted as `Issue`. Input types are
    // followed through all their fields, and the check for known types ends cycles.
    const named = getNamedType(type)
    if (types.has(named)) return
    types.add(named)
    if (isInputObjectType(named)) for (const field of Object.values(named.getFields())) note(field.type)
  }
  function noteField(parent, field) {
    note(parent)
    if (!fieldsOf.has(parent.name)) fieldsOf.set(parent.name, new Set())
    fieldsOf.get(parent.name).add(field.name)
    note(field.type)
    // Arguments are printed with their field, so their types are needed even if no query passes
    // them.
    for (const argument of field.args) note(argument.type)
  }
  for (const question of questions) {
    const document = parse(question)
    const errors = validate(schema, document)
    if (errors.length)
      throw new Error(errors.map(error => `${error.message} (${question.slice(0, 60)})`).join('\n'))
    const info = new TypeInfo(schema)
    const visitor = {
      Field() {
        const field = info.getFieldDef()
        // Introspection fields such as `__typename` are built in and don't belong in the printed
        // schema.
        if (field && !field.name.startsWith('__')) noteField(info.getParentType(), field)
      },
      InlineFragment() {
        if (info.getType()) note(info.getType())
      },
      VariableDefinition() {
        if (info.getInputType()) note(info.getInputType())
      },
    }
    visit(document, visitWithTypeInfo(info, visitor))
  }
  // A type must have at least one field.
  for (const type of types)
    if ((isObjectType(type) || isInterfaceType(type)) && !fieldsOf.has(type.name)) {
      // Types reached without a selected field get `id` if they have it, otherwise their first
      // field.
      const fields = type.getFields()
      noteField(type, fields.id ?? Object.values(fields)[0])
    }
  const used = type => [...types].includes(type)
  const wantedFields = type => {
    // If a query selects `title` on an interface, each used type implementing it must keep `title`
    // too.
    const names = new Set(fieldsOf.get(type.name))
    for (const face of type.getInterfaces())
      if (used(face)) for (const name of fieldsOf.get(face.name)) names.add(name)
    return names
  }
  // Fields that an interface requires may need further types.
  for (const type of types)
    if (isObjectType(type) || isInterfaceType(type))
      for (const name of wantedFields(type)) noteField(type, type.getFields()[name])

  const print = type => {
    if (isUnionType(type))
      return `union ${type.name} = ${type.getTypes().filter(used).map(String).join(' | ')}`
    // Enums, input types and custom scalars are printed whole.
    if (!isObjectType(type) && !isInterfaceType(type)) return printType(type)
    const Kind = isObjectType(type) ? GraphQLObjectType : GraphQLInterfaceType
    const config = type.toConfig()
    const names = wantedFields(type)
    const fields = Object.fromEntries(Object.entries(config.fields).filter(([name]) => names.has(name)))
    // Interfaces that weren't noted are dropped, as the output wouldn't define them.
    return printType(new Kind({ ...config, interfaces: type.getInterfaces().filter(used), fields }))
  }
  return `${[...types]
    .filter(type => !specifiedScalarTypes.some(scalar => scalar.name === type.name))
    .map(print)
    .join('\n\n')
    .replaceAll(/^\s*"""[\s\S]*?"""\n/gm, '')
    .replaceAll(/ @deprecated\(reason: "(?:[^"\\]|\\.)*"\)/g, '')}\n`
}
