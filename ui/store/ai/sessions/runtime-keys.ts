/**
 * Maps the ids of agent sessions to those of their threads. Entries from thread summaries take precedence over those from views.
 */
interface RuntimeKeys {
  threads: Map<string, string>
  runtimes: Map<string, string>
  summaryOwned: Set<string>
}
/**
 * Keyed weakly by the state object, so that each state has its own mapping, which can be collected
 * together with it.
 */
const registries = new WeakMap<object, RuntimeKeys>()

function registryOf(state: object): RuntimeKeys {
  const known = registries.get(state)
  if (known) return known
  const made: RuntimeKeys = { threads: new Map(), runtimes: new Map(), summaryOwned: new Set() }
  registries.set(state, made)
  return made
}

export function registerRuntimeKey(
  state: object,
  threadId: string,
  runtimeKey: string | null | undefined,
  source: 'summary' | 'view' = 'summary',
): void {
  const { threads, runtimes, summaryOwned } = registryOf(state)
  if (source === 'view' && summaryOwned.has(threadId)) return
  const former = runtimes.get(threadId)
  // A summary that gives null claims the thread too, so a view can't set a key for it afterwards.
  // One that gives undefined claims it only if a key was known.
  if (source === 'summary' && (runtimeKey !== undefined || former !== undefined)) summaryOwned.add(threadId)
  // The former key may belong to another thread by now. If `s1` went from thread `a` to `b`, a
  // later change of `a` must not delete the entry of `b`.
  if (former !== undefined && threads.get(former) === threadId) threads.delete(former)
  runtimes.delete(threadId)
  if (!runtimeKey) return
  threads.set(runtimeKey, threadId)
  runtimes.set(threadId, runtimeKey)
}
export const threadForRuntimeKey = (state: object, runtimeKey: string): string | null =>
  registryOf(state).threads.get(runtimeKey) ?? null
