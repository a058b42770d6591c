/*
 * Gathers the custom scripts already in use as suggestions without repeats. Raw values from panes
 * and automation steps are collected first, then checked and trimmed one by one, and finally told
 * apart by a key made of name, command and folder.
 */
import type { Automation } from '@shared/automations/records.ts'
import type { LayoutNode } from '@shared/workspace/layout-types.ts'
import { listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import { isPlainRecord } from '@shared/value-coercers.ts'

export interface CustomScript {
  name: string
  command: string
  cwd: string
}
export interface CustomScriptSuggestion extends CustomScript {
  value: string
  label: string
}

/**
 * A JSON array keeps the borders between the parts, so "a b" with "c" differs from "a" with "b c".
 */
export const customScriptKey = ({ command, cwd, name }: CustomScript): string =>
  JSON.stringify([name.trim(), command.trim(), cwd.trim()])
/** Reads a stored custom script; null if it has no command or no folder. */
export function completeCustomScript(script: unknown): CustomScript | null {
  // Anything but a plain record becomes an empty object, fails the check below and gives null.
  const { command, cwd, name } = isPlainRecord(script) ? script : {}
  const [given, line, folder] = [name, command, cwd].map(text =>
    typeof text === 'string' ? text.trim() : '',
  )
  // A missing name is allowed and becomes ''.
  return line && folder ? { name: given!, command: line, cwd: folder } : null
}
/** The distinct commands from custom script panes and other automations. */
export function collectCustomScriptSuggestions(
  roots: readonly LayoutNode[],
  automations: readonly Automation[],
): CustomScriptSuggestion[] {
  // Panes come first, so their scripts lead the list.
  const written: unknown[] = [
    ...roots.flatMap(root =>
      listLayoutPanes(root).flatMap(({ binding }) => (binding?.kind === 'customScript' ? [binding] : [])),
    ),
    ...automations.flatMap(({ graph }) =>
      graph.nodes.flatMap(({ data, type }) =>
        type === 'runScriptAction' && data.targetKind === 'customScript' ? [data.customScript] : [],
      ),
    ),
  ]
  const found = new Map<string, CustomScriptSuggestion>()
  for (const one of written) {
    const script = completeCustomScript(one)
    if (!script) continue
    const value = customScriptKey(script)
    // The first find stays. The same command and folder under two names remain two suggestions.
    if (!found.has(value)) found.set(value, { ...script, value, label: script.name || script.command })
  }
  return [...found.values()]
}
