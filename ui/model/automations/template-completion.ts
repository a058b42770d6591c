/*
 * Offers completions for template expressions between `{{` and `}}`. The text around the cursor is
 * first reduced to a context by searching for braces, dots and parentheses, without parsing the
 * expression. The context then selects the options: members and functions after a dot, or else
 * variables and global functions. An option's `apply` is meant to replace the text from the
 * context's `from` up to the cursor.
 */
import type { SystemVariableSchema } from '@shared/contract/automations.ts'
import type { TemplateVariable } from './template-variables.ts'

/**
 * What may stand before the dot of a function. `global` ones are called without a receiver, and
 * `both` ones fit lists as well as strings.
 */
type Receiver = 'both' | 'global' | 'list' | 'string'
const FUNCTIONS: readonly (readonly [name: string, detail: string, receiver: Receiver])[] = [
  ['filter', 'list.filter(x, predicate)', 'list'],
  ['map', 'list.map(x, expr)', 'list'],
  ['all', 'list.all(x, predicate)', 'list'],
  ['exists', 'list.exists(x, predicate)', 'list'],
  ['exists_one', 'list.exists_one(x, predicate)', 'list'],
  ['has', 'has(obj.field)', 'global'],
  ['size', 'size(x) or x.size()', 'both'],
  ['sum', 'list.sum()', 'list'],
  ['avg', 'list.avg()', 'list'],
  ['sort', 'list.sort()', 'list'],
  ['sortBy', 'list.sortBy(x, key)', 'list'],
  ['distinct', 'list.distinct()', 'list'],
  ['flatten', 'list.flatten()', 'list'],
  ['slice', 'list.slice(from, to)', 'list'],
  ['startsWith', 'string.startsWith(prefix)', 'string'],
  ['endsWith', 'string.endsWith(suffix)', 'string'],
  ['contains', 'string.contains(part)', 'string'],
  ['matches', 'string.matches(regex)', 'string'],
  ['lowerAscii', 'string.lowerAscii()', 'string'],
  ['upperAscii', 'string.upperAscii()', 'string'],
  ['trim', 'string.trim()', 'string'],
  ['split', 'string.split(separator)', 'string'],
  ['join', 'list.join(separator)', 'list'],
  ['int', 'int(value)', 'global'],
  ['double', 'double(value)', 'global'],
  ['string', 'string(value)', 'global'],
  ['timestamp', 'timestamp(rfc3339)', 'global'],
  ['duration', 'duration("1h")', 'global'],
]

export interface TemplateCompletion {
  label: string
  type: 'function' | 'property' | 'text' | 'variable'
  detail: string
  info?: string
  /**
   * The text to insert. It can differ from the label by braces or an opening parenthesis.
   */
  apply: string
  /**
   * Relative weight: 10 for local variables, 5 for system variables, 0 for global ones and -5 for
   * functions.
   */
  boost?: number
}
export interface TemplateContext {
  from: number
  isInside: boolean
  /** The path before a dot; empty if it can't be determined, and null without a dot. */
  basePath: string[] | null
  /** The closing braces are missing and can be added here. */
  needsClosing: boolean
}

export function readTemplateContext(text: string, cursor: number): TemplateContext {
  const before = text.slice(0, cursor)
  const open = before.lastIndexOf('{{')
  // The cursor is inside if no `}}` follows the last `{{` before it. After `{{ log }} ` it is
  // outside again.
  const isInside = open >= 0 && open >= before.lastIndexOf('}}')
  const code = isInside ? before.slice(open + 2) : before
  // The pattern also matches an empty word, so there is a match even right after a dot or space.
  const word = /\w*$/.exec(code)![0]
  const rest = code.slice(0, code.length - word.length)
  // In `size(l` one parenthesis is still open, and closing braces there would end the template
  // within the call.
  const isInCall = isInside && rest.split('(').length > rest.split(')').length
  // `run.id.` gives the path `run.id`. After a call such as `size(x).` nothing matches, and the
  // base path becomes empty instead of null.
  const path = isInside && rest.endsWith('.') ? /[a-z_]\w*(?:\.\w+)*(?=\.$)/i.exec(rest) : null
  return {
    from: cursor - word.length,
    isInside,
    basePath: isInside && rest.endsWith('.') ? (path?.[0].split('.') ?? []) : null,
    needsClosing: !/^\s*\}\}/.test(text.slice(cursor)) && !isInCall,
  }
}

/**
 * Each function is inserted with its opening parenthesis only, so the arguments can be typed next
 * and no braces are added.
 */
const functionsFor = (...receivers: Receiver[]): TemplateCompletion[] =>
  FUNCTIONS.filter(([, , receiver]) => receivers.includes(receiver)).map(([name, detail]) => ({
    label: name,
    type: 'function',
    detail,
    apply: `${name}(`,
    boost: -5,
  }))
function memberCompletionsFor(
  path: readonly string[],
  schema: readonly SystemVariableSchema[],
  closing = '',
): TemplateCompletion[] {
  let found: SystemVariableSchema | undefined
  for (const [index, name] of path.entries()) {
    // The first name is looked up in the schema, later ones among the children of the entry
    // before. A list stops the search, because its children describe its items: `projects.name`
    // isn't found.
    const known = index ? (found?.type === 'list' ? [] : found?.children) : schema
    found = known?.find(entry => entry.name === name)
    if (!found) break
  }
  // The type is unknown here, also for an empty path, so functions of both lists and strings are
  // offered.
  if (!found) return functionsFor('list', 'string', 'both')
  // A member with children gets no closing braces, since another dot may follow.
  const members = found.children.map(({ children, description, name, type }) => ({
    label: name,
    type: 'property' as const,
    detail: type,
    info: description,
    apply: children.length ? name : `${name}${closing}`,
  }))
  switch (found.type) {
    case 'list':
      return functionsFor('list', 'both')
    case 'string':
      return functionsFor('string', 'both')
    case 'any':
      return [...members, ...functionsFor('list', 'string', 'both')]
    default:
      return members
  }
}
/**
 * Presents a variable with parts as a schema entry, so that one lookup serves both kinds. The
 * parts have type `any`, so a dot after `lint.stdout` offers list and string functions.
 */
const describeParts = ({ detail, name, parts }: TemplateVariable): SystemVariableSchema[] => {
  const part = (of: string) => ({ name: of, type: 'any', description: '', children: [] })
  return parts ? [{ name, type: 'object', description: detail, children: parts.map(part) }] : []
}
/** The completions at the cursor. Outside a template, they include the braces. */
export function listTemplateCompletions(
  { basePath, isInside, needsClosing }: TemplateContext,
  variables: readonly TemplateVariable[],
  schema: readonly SystemVariableSchema[],
): TemplateCompletion[] {
  const closing = needsClosing ? ' }}' : ''
  // An empty path is truthy and is handled here too. Variables precede the schema, so they win if
  // a name occurs in both.
  if (basePath)
    return memberCompletionsFor(basePath, [...variables.flatMap(describeParts), ...schema], closing)
  const functions = isInside ? functionsFor('global') : []
  const write = (name: string) => (isInside ? `${name}${closing}` : `{{ ${name} }}`)
  // Variables with parts get no closing braces, because a dot may follow.
  const goInto = (name: string, hasParts: boolean) => (isInside && hasParts ? name : write(name))
  // With nothing to insert outside a template, a hint is shown whose empty `apply` adds no text.
  if (!variables.length && !schema.length)
    return isInside
      ? functions
      : [
          {
            label: 'No variables available',
            type: 'text',
            detail: 'Add a global variable or an output variable',
            apply: '',
          },
        ]
  return [
    ...variables.map(({ detail, name, parts, source }) => ({
      label: name,
      type: 'variable' as const,
      detail: source === 'local' ? 'Local variable' : 'Global variable',
      info: detail,
      apply: goInto(name, !!parts),
      boost: source === 'local' ? 10 : 0,
    })),
    ...schema.map(({ children, description, name, type }) => ({
      label: name,
      type: 'variable' as const,
      detail: `System variable (${type})`,
      info: description,
      apply: goInto(name, children.length > 0),
      boost: 5,
    })),
    ...functions,
  ]
}
