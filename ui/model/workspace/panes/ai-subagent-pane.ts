/*
 * Brings a value of any shape into a complete pane state, replacing each unusable field with its
 * default.
 */
import { isPlainRecord } from '@shared/value-coercers.ts'
import type { AiSubagentPaneState } from '@shared/workspace/layout-types.ts'

const textOrNull = (value: unknown) => (typeof value === 'string' && value ? value : null)

export function normalizeAiSubagentPane(value: unknown): AiSubagentPaneState {
  const { open, size, selected, scope, turnId } = isPlainRecord(value) ? value : {}
  // The limits of `size` are exclusive: 0 and 100 both become null, 99.5 stays.
  return {
    open: open === true,
    size: typeof size === 'number' && size > 0 && size < 100 ? size : null,
    selected: textOrNull(selected),
    scope: scope === 'all' ? 'all' : 'turn',
    turnId: textOrNull(turnId),
  }
}
