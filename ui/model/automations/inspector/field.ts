import type { AutomationNodeType } from '@shared/automations/node-catalog.ts'

export type Data = Readonly<Record<string, unknown>>
export interface FieldOption {
  label: string
  value: string
  icon?: string
}
export interface FieldBase {
  key: string
  label: string
  hint?: string
  help?: string | ((data: Data) => string)
  placeholder?: string
  /** Left out, the field is always there. What is hidden keeps its value. */
  shown?: (data: Data) => boolean
  /** Only where the run has this variable. */
  needs?: string
  /** Only where it doesn't. */
  lacks?: string
}
/** How one value of a node is edited. */
export type InspectorField =
  | (FieldBase & {
      kind: 'text'
      rows?: number
      /** It is taken as it stands; elsewhere templates can be written. */
      plain?: boolean
      /** The whole text is an expression. */
      expression?: (data: Data) => boolean
      /** What an emptied field holds. */
      empty?: null
    })
  | (FieldBase & { kind: 'variable'; empty?: null })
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
/** What can be set for some types of nodes. */
export type InspectorFields = Partial<Record<AutomationNodeType, readonly InspectorField[]>>

export const options = (labels: Readonly<Record<string, string>>): FieldOption[] =>
  Object.entries(labels).map(([value, label]) => ({ label, value }))
export const bare = (...values: string[]): FieldOption[] => values.map(value => ({ label: value, value }))
export const is =
  (key: string, ...values: unknown[]) =>
  (data: Data): boolean =>
    values.includes(data[key])
export const isNot =
  (key: string, value: unknown) =>
  (data: Data): boolean =>
    data[key] !== value
export const OPTIONAL = 'Optional'
export const project: InspectorField = { key: 'projectId', label: 'Project', kind: 'project' }
export const script = (label = 'Script'): InspectorField => ({
  key: 'scriptId',
  label,
  kind: 'script',
  placeholder: 'Script',
})
export const output = (example: string, help?: string): InspectorField => ({
  key: 'outputVariable',
  label: 'Output variable',
  kind: 'variable',
  placeholder: `e.g. ${example}`,
  help,
})
export const timeout = (placeholder: string, shown?: FieldBase['shown']): InspectorField => ({
  key: 'timeoutMs',
  label: 'Timeout (ms)',
  hint: OPTIONAL,
  kind: 'number',
  min: 0,
  step: 1000,
  fallback: null,
  placeholder,
  shown,
})
export const TEMPLATES = 'Supports {{ var }} templates.'
export const text = (
  key: string,
  label: string,
  more: Partial<FieldBase> & { rows?: number; plain?: boolean; expression?: (data: Data) => boolean } = {},
): InspectorField => ({
  key,
  label,
  kind: 'text',
  ...more,
})
export const whole = (value: unknown) => value !== false
