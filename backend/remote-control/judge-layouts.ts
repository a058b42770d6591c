import { isDeepStrictEqual } from 'node:util'
import { isPlainRecord } from '@shared/value-coercers.ts'
import { type Judges, type Needed, requireWhole } from './judge.ts'

function* listCommands(value: unknown): Generator<object> {
  if (Array.isArray(value)) for (const inner of value) yield* listCommands(inner)
  else if (isPlainRecord(value)) {
    if (value.kind === 'customScript') yield value
    else yield* listCommands(Object.values(value))
  }
}

/**
 * The permissions for saving layouts. A click on the desktop starts their commands, so a device needs the right to run terminals
 * to add new ones.
 */
export function createLayoutJudges(readLayouts: () => unknown) {
  function saving(payload: object): Needed {
    // `base` is only compared and never stored.
    const sent = [...listCommands({ ...payload, base: null })]
    const known = sent.length ? [...listCommands(readLayouts())] : []
    const fresh = sent.filter(command => !known.some(one => isDeepStrictEqual(one, command)))
    requireWhole(fresh)
    return ['allowProjectManagement', ...(fresh.length ? (['allowTerminals'] as const) : [])]
  }
  return {
    upsert_dashboard: saving,
    save_dashboards: saving,
    upsert_workspace_template: saving,
  } satisfies Partial<Judges>
}
