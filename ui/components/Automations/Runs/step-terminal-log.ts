import { AUTOMATION_NODES } from '@shared/automations/node-catalog.ts'
import type { AutomationDebugStep } from '@shared/automations/records.ts'
import { isPlainRecord } from '@shared/value-coercers.ts'

/** Finds the output of a step. It is in a terminal or stored with the step. Returns null if the step has no output. */
export function findStepTerminalLog({ inputs, nodeType, output, runtimeTarget }: AutomationDebugStep): {
  terminalKey: string | null
  /** The stored output, for steps without a terminal. */
  text: string
} | null {
  const textOf = (payload: typeof output, field: string): string | null => {
    const value = isPlainRecord(payload?.value) ? payload.value[field] : null
    return typeof value === 'string' ? value : null
  }
  const { printedBy } = AUTOMATION_NODES[nodeType]
  const isScript = printedBy === 'script'
  const stored = isScript ? textOf(output, 'terminalLog') : null
  if (stored !== null) return { terminalKey: null, text: stored }
  const scriptId = isScript && (textOf(output, 'scriptId')?.trim() || textOf(inputs, 'scriptId')?.trim())
  const terminalKey =
    (runtimeTarget?.kind === 'terminalSession' && runtimeTarget.key.trim()) ||
    (scriptId && `script:${scriptId}`) ||
    (nodeType === 'runShellCommandAction' && textOf(output, 'key')?.trim()) ||
    null
  if (terminalKey) return { terminalKey, text: '' }
  if (printedBy !== 'shell') return null
  const stdout = textOf(output, 'stdout') ?? ''
  const stderr = textOf(output, 'stderr') ?? ''
  const text = stdout + (stdout && stderr && !stdout.endsWith('\n') ? '\n' : '') + stderr
  return text ? { terminalKey, text } : null
}
