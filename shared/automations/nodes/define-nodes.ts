import type { NodeField, NodeValues } from './field.ts'

interface Check<K> {
  field: K
  message: string | ((data: NodeValues) => string)
  fails: (data: NodeValues) => boolean
}
/** A type of node. The backend implements what it does. */
export interface NodeRecord<K extends string = string> {
  label: string
  /** A name of https://lucide.dev/icons. The build includes it by itself. */
  icon: string
  description: string
  /**
   * In the order in which they are edited. A phone can fill fields called `command` or `path` only if it may use terminals, as such
   * a step can do whatever a terminal can.
   */
  fields: Readonly<Record<K, NodeField>>
  /** Fields in the order in which existing graphs store them, if it differs from `fields`. New steps need none. */
  stored?: readonly K[]
  /** Checks in addition to missing fields. A field inside another one is written with a dot. */
  checks?: readonly Check<K | `${K}.${string}`>[]
  /** Fields with the name of a variable to write, and a description of its content. */
  gives?: Readonly<Partial<Record<K, string>>>
  /** Variables that a trigger provides to all steps of its run. */
  seeds?: Readonly<Record<string, string>>
  /** The step only reads, computes or waits, so the assistant may run it without asking the person. */
  changesNothing?: true
  /** The step may change files in its folder, so the passes of a loop run it one after the other. */
  changesFolder?: true
  /** The program that prints the step's output, if there is any. */
  printedBy?: 'script' | 'shell'
  /** The names of its outputs, if there are several. */
  outputs?: readonly string[]
}

/**
 * Defines a group of nodes, which are listed together in the menu and share a file in the backend. The names of steps have
 * to end with `Action`, as the compiler demands a function in the backend only for those.
 */
export const defineNodes = <const Nodes extends Readonly<Record<string, NodeRecord>>>(
  nodes: Nodes & { readonly [T in keyof Nodes]: NodeRecord<keyof Nodes[T]['fields'] & string> },
): Nodes => nodes
export const isBlank = (value: unknown): boolean => typeof value !== 'string' || !value.trim()
/** A check for an empty field, reported after problems of the fields themselves. */
export const lacks = <K extends string>(field: K, message: string): Check<K> => ({
  field,
  message,
  fails: data => isBlank(data[field]),
})
