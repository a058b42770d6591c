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
  /** What a new node has, where that isn't what the rule makes of nothing. */
  fresh?: unknown
  hint?: string
  help?: string | ((data: NodeValues) => string)
  placeholder?: string | ((hasVariable: (name: string) => boolean) => string | undefined)
  /** Left out, the field is always there. What is hidden keeps its value. */
  shown?: (data: NodeValues) => boolean
  /** Only where the run has this variable. */
  needs?: string
  /** Left out, the node reads it whenever it is there. */
  read?: (data: NodeValues) => boolean
  /** What is wrong while the field is empty. */
  missing?: string
}
/** One value of a node: how it is kept, and how it is edited. */
export type NodeField =
  | (FieldBase & {
      kind: 'text'
      rows?: number
      /** It is taken as it stands; elsewhere templates can be written. */
      plain?: boolean
      /** The whole text is an expression. */
      expression?: (data: NodeValues) => boolean
      /** A value is mostly looked into: the cursor stays behind the name of one that was chosen. */
      looksInside?: true
      /** What an emptied field holds. */
      empty?: null
    })
  | (FieldBase & {
      kind: 'variable'
      empty?: null
      /** It names a conversation that an earlier step has begun. */
      isSession?: true
      /** What the value that it receives has. */
      parts?: readonly string[]
    })
  | (FieldBase & {
      kind: 'select'
      options: readonly FieldOption[]
      /** All of them are seen. */
      tabs?: boolean
      /** Too few to search among. */
      few?: boolean
      empty?: null
      /** Something else can be typed, such as a template. */
      creatable?: boolean
    })
  | (FieldBase & { kind: 'agent'; creatable?: boolean })
  /** Several can be chosen; without options the sizes of tasks. */
  | (FieldBase & { kind: 'several'; options?: readonly FieldOption[] })
  | (FieldBase & { kind: 'number'; min: number; max?: number; step?: number; fallback: number | null })
  | (FieldBase & { kind: 'check' | 'switch'; isOn?: (value: unknown) => boolean })
  | (FieldBase & {
      kind: 'command' | 'cron' | 'customScript' | 'icon' | 'project' | 'script' | 'size'
    })
  /** Kept for what stored graphs say, but not edited. */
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
/** Nothing is kept of one that is blank. */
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
/** Its first option is that of a new node, unless it can be left empty. */
export function select(label: string, choices: readonly FieldOption[], more: More<'select'> = {}): NodeField {
  const values = choices.map(({ value }) => value).filter(Boolean)
  const rule = oneOf(values, more.empty === null ? null : values[0])
  return { kind: 'select', label, options: choices, rule: more.creatable ? orTemplate(rule) : rule, ...more }
}
export const number = (
  label: string,
  more: More<'number'> & { min: number; max: number; fallback: number },
): NodeField => ({ kind: 'number', label, rule: clamped(more.fallback, more.min, more.max), ...more })
/** One that may be left out. */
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
