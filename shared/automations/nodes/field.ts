import {
  anyText,
  clamped,
  filled,
  identifier,
  oneOf,
  orTemplate,
  positive,
  type Rule,
  trimmedOrAbsent,
  unlessNo,
  yes,
} from './rules.ts'

export type NodeValues = Readonly<Record<string, unknown>>
export interface FieldOption {
  label: string
  value: string
  icon?: string
}
interface FieldBase {
  label: string
  rule: Rule
  /** The value in a new node, if it differs from what `rule` makes of `undefined`. */
  fresh?: unknown
  hint?: string
  help?: string | ((data: NodeValues) => string)
  placeholder?: string | ((hasVariable: (name: string) => boolean) => string | undefined)
  /** Always shown without this function. A hidden field keeps its value. */
  shown?: (data: NodeValues) => boolean
  /** Shown only if the run has this variable. */
  needs?: string
  /** Whether the node uses the field. Without this function it always does. */
  read?: (data: NodeValues) => boolean
  /** The error for an empty field. */
  missing?: string
}
/** A field of a node, with how it is stored and edited. */
export type NodeField =
  | (FieldBase & {
      kind: 'text'
      rows?: number
      /** Templates aren't supported in this field. */
      plain?: boolean
      /** The whole text is an expression. */
      expression?: (data: NodeValues) => boolean
      /** People usually use a part of the value, so the cursor stays after the name of a chosen variable. */
      looksInside?: true
      /** The value of an emptied field. */
      empty?: null
    })
  | (FieldBase & {
      kind: 'variable'
      empty?: null
      /** The variable holds a session that an earlier step started. */
      isSession?: true
      /** The members of the value in the variable. */
      parts?: readonly string[]
    })
  | (FieldBase & {
      kind: 'select'
      options: readonly FieldOption[]
      /** Shows all options as tabs. */
      tabs?: boolean
      /** Without a search field, because there are only few options. */
      few?: boolean
      empty?: null
      /** Accepts other text, such as a template. */
      creatable?: boolean
    })
  | (FieldBase & { kind: 'agent'; creatable?: boolean })
  /** Several options can be selected. Without `options` these are the task sizes. */
  | (FieldBase & { kind: 'several'; options?: readonly FieldOption[] })
  | (FieldBase & { kind: 'number'; min: number; max?: number; step?: number; fallback: number | null })
  | (FieldBase & { kind: 'check' | 'switch'; isOn?: (value: unknown) => boolean })
  | (FieldBase & {
      kind: 'command' | 'cron' | 'customScript' | 'icon' | 'project' | 'script' | 'size'
    })
  /** Not editable, but kept for stored graphs. */
  | (FieldBase & { kind: 'kept' })

type FieldOf<K, F = NodeField> = F extends { kind: infer T } ? (K extends T ? F : never) : never
type More<K extends NodeField['kind']> = Partial<Omit<FieldOf<K>, 'kind' | 'label'>>

export const OPTIONAL = 'Optional'
export const TEMPLATES = 'Supports {{ var }} templates.'
export const options = (labels: Readonly<Record<string, string>>): FieldOption[] =>
  Object.entries(labels).map(([value, label]) => ({ label, value }))
export const bare = (...values: string[]): FieldOption[] => values.map(value => ({ label: value, value }))
export const is =
  (key: string, ...values: unknown[]) =>
  (data: NodeValues): boolean =>
    values.includes(data[key])
export const isNot =
  (key: string, value: unknown) =>
  (data: NodeValues): boolean =>
    data[key] !== value

export const text = (label: string, more: More<'text'> = {}): NodeField => ({
  kind: 'text',
  label,
  rule: more.empty === null ? filled : anyText(),
  ...more,
})
/** A text field that may stay empty. A blank text isn't stored. */
export const optionalText = (label: string, more: More<'text'> = {}): NodeField =>
  text(label, { hint: OPTIONAL, rule: trimmedOrAbsent, ...more })
export const variable = (label: string, more: More<'variable'> = {}): NodeField => ({
  kind: 'variable',
  label,
  rule: identifier(more.empty === null ? null : ''),
  ...more,
})
export const output = (example: string, more: More<'variable'> = {}): NodeField =>
  variable('Output variable', { placeholder: `e.g. ${example}`, ...more })
/** A field with a choice between options. The default is the first one, unless the field may be empty. */
export function select(label: string, choices: readonly FieldOption[], more: More<'select'> = {}): NodeField {
  const values = choices.map(({ value }) => value).filter(Boolean)
  const rule = oneOf(values, more.empty === null ? null : values[0])
  return { kind: 'select', label, options: choices, rule: more.creatable ? orTemplate(rule) : rule, ...more }
}
export const number = (
  label: string,
  more: More<'number'> & { min: number; max: number; fallback: number },
): NodeField => ({ kind: 'number', label, rule: clamped(more.fallback, more.min, more.max), ...more })
/** A field for a number that may be left out. */
export const limit = (label: string, more: More<'number'>): NodeField => ({
  kind: 'number',
  label,
  hint: OPTIONAL,
  min: 0,
  fallback: null,
  rule: positive,
  ...more,
})
export const timeout = (placeholder: string, more: More<'number'> = {}): NodeField =>
  limit('Timeout (ms)', { step: 1000, placeholder, ...more })
const toggle =
  (kind: 'check' | 'switch', isOnAtFirst: boolean) =>
  (label: string, more: More<'switch'> = {}) =>
    ({
      kind,
      label,
      rule: isOnAtFirst ? unlessNo : yes,
      ...(isOnAtFirst && { isOn: (value: unknown) => value !== false }),
      ...more,
    }) satisfies NodeField
export const offSwitch = toggle('switch', false)
export const onSwitch = toggle('switch', true)
export const offCheck = toggle('check', false)
export const onCheck = toggle('check', true)

export const project = (more: More<'project'> = {}): NodeField => ({
  kind: 'project',
  label: 'Project',
  rule: filled,
  ...more,
})
export const script = (label = 'Script', more: More<'script'> = {}): NodeField => ({
  kind: 'script',
  label,
  rule: filled,
  placeholder: 'Script',
  ...more,
})
export const size = (placeholder: string, rule: Rule): NodeField => ({
  kind: 'size',
  label: 'Size',
  rule,
  placeholder,
})
