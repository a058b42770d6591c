import { getCurrentScope, onScopeDispose, toRaw, watch } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { bumpBackendEpoch } from './stale-results.ts'
import { createAppState, state } from './state.ts'

type Hook = () => void
const hooks = new WeakMap<object, Set<Hook>>()

/**
 * Runs a hook at each reset of the state, until the surrounding scope ends. With `detached`, the hook stays as long as the page.
 */
export function onAppStateReset(owner: object, hook: Hook, { detached = false } = {}): void {
  const entry = () => hook()
  const own = hooks.get(toRaw(owner)) ?? new Set()
  hooks.set(toRaw(owner), own.add(entry))
  if (!detached && getCurrentScope()) onScopeDispose(() => own.delete(entry))
}

/** If something was active before the state was reset, calls `rerun` once the data is loaded again. */
export function rerunAfterReset(owner: AppState, wasActive: () => boolean, rerun: () => void): void {
  let due = false
  onAppStateReset(owner, () => (due ||= wasActive()))
  watch(
    () => owner.ready,
    ready => {
      if (!ready || !due) return
      due = false
      rerun()
    },
  )
}

type Fields = Record<string, unknown>

/** Copies the content of `source` into `target` if both are of the same kind, because other code holds references to `target`. */
function assignStateInPlace(target: unknown, source: unknown): unknown {
  if (target instanceof Set && source instanceof Set) {
    target.clear()
    for (const member of source) target.add(member)
    return target
  }
  if (Array.isArray(target) && Array.isArray(source)) {
    target.splice(0, target.length, ...(source as unknown[]))
    return target
  }
  if (!isRecord(target) || !isRecord(source)) return source
  for (const key of Object.keys(target)) if (!Object.hasOwn(source, key)) delete target[key]
  for (const [key, value] of Object.entries(source)) target[key] = assignStateInPlace(target[key], value)
  return target
}
function isRecord(value: unknown): value is Fields {
  return typeof value === 'object' && value !== null && !Array.isArray(value) && !(value instanceof Set)
}

function runAppStateResetHooks(owner: object): void {
  for (const hook of new Set(hooks.get(toRaw(owner)))) hook()
}
export function resetAppState(): void {
  state.ready = false
  bumpBackendEpoch()
  runAppStateResetHooks(state)
  const fields = state as unknown as Fields
  for (const [key, value] of Object.entries(toRaw(createAppState())))
    fields[key] = assignStateInPlace(fields[key], value)
}
