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

/** The person starts what stands in a saved layout with one click: a device must not put its own commands there. */
export function createLayoutJudges(readLayouts: () => unknown) {
  function saving(payload: object): Needed {
    // Nothing of the base is stored.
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
