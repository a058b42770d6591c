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
 * Decides which permissions a device needs to save a layout. A click on the desktop starts the commands in it, so a device has to
 * be allowed to use terminals if it adds any.
 */
export function createLayoutJudges(readLayouts: () => unknown) {
  function saving(payload: object): Needed {
    // `base` is left out, because it is only compared and never stored.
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
