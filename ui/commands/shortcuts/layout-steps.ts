import { threadIdOfSessionKey } from '@/model/ai/threads/session-keys.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'
import { attempt } from '@/store/app/attempt.ts'
import type { Velmora } from '@/store/useVelmora.ts'
import { findLost, listShown } from './shown-places.ts'
import { formatShortcutLabel, useShortcutBindings } from './shortcut-labels.ts'

/** Id of the toast about the last step. The next step replaces it. */
let told: string | number | null = null
function tell(title: string, description?: string): void {
  told = useToastQueue().add({ title, description, icon: 'i-lucide-undo-2' }).id
}
const quote = (names: readonly string[]) => names.map(name => `“${name}”`).join(', ')

/** Undoes or redoes a change of tabs and panes. If that closes panes, a toast names them. */
export async function takeLayoutStep(store: Velmora, step: 'undo' | 'redo'): Promise<void> {
  const before = listShown(store, store.state.tabs)
  const kept = await store[step]()
  const after = listShown(store, store.state.tabs)
  const returned = [...after.keys()].filter(key => !before.has(key))
  void attempt(store.state, () =>
    store.unarchiveReturnedThreads(returned.flatMap(key => threadIdOfSessionKey(key) ?? [])),
  )
  if (told !== null) useToastQueue().remove(told)
  if (kept.length) {
    const title = `${quote(kept.map(store.getPaneTitle))} ${kept.length > 1 ? 'stay' : 'stays'} open`
    return tell(title, 'Something runs there, or was run since it was opened.')
  }
  const gone = findLost(before, after)
  if (!gone.length) return
  const key = formatShortcutLabel(useShortcutBindings().value[step === 'undo' ? 'redo' : 'undo'])
  tell(`Closed ${quote(gone.map(({ name }) => name))}`, key ? `${key} brings it back.` : undefined)
}
