import type { NodeField, NodeValues } from './field.ts'

interface Check<K> {
  field: K
  message: string | ((data: NodeValues) => string)
  fails: (data: NodeValues) => boolean
}
/** All that is known of a kind of node. What it does is written in the backend. */
export interface NodeRecord<K extends string = string> {
  label: string
  icon: string
  description: string
  /** In the order in which they are edited. */
  fields: Readonly<Record<K, NodeField>>
  /** These are stored first, and in this order. */
  stored?: readonly K[]
  /** What can be wrong beside a field that is missing; a field inside another one is named with a dot. */
  checks?: readonly Check<K | `${K}.${string}`>[]
  /** The fields that name a variable to write, and what that holds. */
  gives?: Readonly<Partial<Record<K, string>>>
  /** The variables that a trigger gives to every step of its run. */
  seeds?: Readonly<Record<string, string>>
  /** The step only works out values for others, so the person needn't agree to it. */
  changesNothing?: true
  /** Where the step's output comes from, if it has any. */
  printedBy?: 'script' | 'shell'
  /** The ways by which it is left, where there are several. */
  outputs?: readonly string[]
}

/** A room of the catalogue: its nodes stand together in the menu, and in one file of the backend. */
export const defineNodes = <const Nodes extends Readonly<Record<string, NodeRecord>>>(
  nodes: Nodes & { readonly [T in keyof Nodes]: NodeRecord<keyof Nodes[T]['fields'] & string> },
): Nodes => nodes
export const isBlank = (value: unknown): boolean => typeof value !== 'string' || !value.trim()
/** Said after what is wrong with the fields themselves. */
export const lacks = <K extends string>(field: K, message: string): Check<K> => ({
  field,
  message,
  fails: data => isBlank(data[field]),
})
