import { threadIdOfSessionKey } from '@/model/ai/threads/session-keys.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'
import { attempt } from '@/store/app/attempt.ts'
import { isLayoutOffered, takeUndoEndSince, undoOfferedSince } from '@/store/app/undo-toasts.ts'
import { describeTab } from '@/store/workspace/tabs/describe-tab.ts'
import type { Velmora } from '@/store/useVelmora.ts'
import { findLost, findTurned, listShown, type Shown } from './shown-places.ts'
import { formatShortcutLabel, useShortcutBindings } from './shortcut-labels.ts'

export type LayoutStep = 'undo' | 'redo'
export const isLayoutStep = (id: string): id is LayoutStep => id === 'undo' || id === 'redo'

/** What was told of the last step, and the way back that it names. */
let note: { id: string | number; offered?: LayoutStep } | null = null

/** The way back that a message names: its key must be heard wherever the keyboard has gone since. */
export function getOfferedStep(): LayoutStep | null {
  const isShown = useToastQueue().toasts.value.some(({ id, open }) => id === note?.id && open)
  return (isShown && note?.offered) || null
}
export function withdrawOfferedStep(): void {
  if (getOfferedStep()) useToastQueue().remove(note!.id)
}

const WRITING = 'textarea:not(.xterm-helper-textarea), [contenteditable="true"]'
let written: { field: HTMLElement; at: number } | null = null
export function noteWriting({ target, timeStamp }: Event): void {
  const field = target instanceof HTMLElement ? target.closest<HTMLElement>(WRITING) : null
  if (!field) return
  written = { field, at: timeStamp }
  // What is taken back next is what was written.
  if (getOfferedStep() === 'undo') withdrawOfferedStep()
}
/**
 * Who wrote in a pane and then clicked on something to read there takes the words back, unless something else was changed
 * since. False when there are none.
 */
export function takeWritingBack({ lastStepAt, state }: Velmora, event: KeyboardEvent): boolean {
  if (!written || written.at < lastStepAt() || undoOfferedSince(state, written.at)) return false
  const { field } = written
  const pane = event.target instanceof Element && event.target.closest('[data-pane-id]')
  if (!pane || !pane.contains(field) || !field.checkVisibility()) return false
  if (!('value' in field ? field.value : field.textContent)) return false
  field.focus({ preventScroll: true })
  field.dispatchEvent(new KeyboardEvent(event.type, event))
  return true
}

/** When something was pressed last in each pane. */
const workedAt = new Map<string, number>()
export function noteWork({ target, timeStamp }: Event): void {
  const paneId = target instanceof Element && target.closest<HTMLElement>('[data-pane-id]')?.dataset.paneId
  if (paneId) workedAt.set(paneId, timeStamp)
}

/**
 * Who has worked somewhere since it was opened, or turned to another checkout, wants to take back what they did there, such as
 * a new task, not the pane or its place.
 */
function describeLossOfPlace(store: Velmora): string | null {
  const tabs = store.previewUndo()
  if (!tabs) return null
  const isWorkedIn = ({ paneId }: { paneId: string }) =>
    (workedAt.get(paneId) ?? -Infinity) > store.lastStepAt()
  const [now, then] = [store.state.tabs, tabs].map(shown => listShown(store, shown)) as [Shown, Shown]
  const closed = findLost(now, then).find(isWorkedIn)
  const turned = closed ? null : findTurned(store, tabs).find(isWorkedIn)
  if (!closed && !turned) return null
  workedAt.clear()
  const key = formatShortcutLabel(useShortcutBindings().value.undo) || 'Undo'
  if (turned) return `${key} once more turns “${turned.name}” to “${turned.place}”.`
  // That may be what the person wants.
  const [returned] = findLost(then, now)
  const steps = [returned && `brings “${returned.name}” back`, `closes “${closed!.name}”`]
  return `${key} once more ${steps.filter(Boolean).join(' and ')}.`
}

/** What the next step back would do where the person doesn't see it. */
function describeStepElsewhere(store: Velmora, isOffered: boolean): string | null {
  const hiddenId = isOffered ? null : store.findHiddenStep()
  const hiddenTab = hiddenId && store.getTabLabel(hiddenId)
  if (hiddenTab) {
    const detail = describeTab(store, hiddenId)
    return `The last change was in the tab “${hiddenTab}”${detail ? ` (${detail})` : ''}.`
  }
  const closed = store.findReopeningElsewhere()
  const project = store.getProjectById(closed?.projectId)
  return closed && project ? `The last change closed “${closed.title}” in ${project.name}.` : null
}

/** Takes a change of the layout back, or makes it again, and tells what nobody might have meant. */
export async function takeLayoutStep(store: Velmora, step: LayoutStep): Promise<void> {
  const toasts = useToastQueue()
  const quote = (names: readonly string[]) => names.map(name => `“${name}”`).join(', ')
  const isOffered = !!undoOfferedSince(store.state, store.lastStepAt())
  const end = step === 'undo' && !isOffered && takeUndoEndSince(store.state, store.lastStepAt())
  if (end) {
    if (note) toasts.remove(note.id)
    const key = formatShortcutLabel(useShortcutBindings().value.undo)
    const next = key && `${key} once more undoes the last change of tabs and panes.`
    const description = [end.description, next].filter(Boolean).join(' ')
    note = { id: toasts.add({ title: end.title, description, icon: 'i-lucide-undo-2' }).id }
    return
  }
  const isOfLayout = !isOffered || isLayoutOffered(store.state)
  const description =
    step === 'undo' &&
    ((isOfLayout && describeStepElsewhere(store, isOffered)) || (!isOffered && describeLossOfPlace(store)))
  if (description) {
    if (note) toasts.remove(note.id)
    note = { id: toasts.add({ title: 'Nothing to undo here', description, icon: 'i-lucide-undo-2' }).id }
    return
  }
  if (step === 'redo' && !store.canRedo.value) {
    if (note) toasts.remove(note.id)
    note = { id: toasts.add({ title: 'Nothing to redo here', icon: 'i-lucide-redo-2' }).id }
    return
  }
  const before = listShown(store, store.state.tabs)
  const kept = await store[step]()
  const after = listShown(store, store.state.tabs)
  const returned = [...after.keys()].filter(key => !before.has(key))
  void attempt(store.state, () =>
    store.unarchiveReturnedThreads(returned.flatMap(key => threadIdOfSessionKey(key) ?? [])),
  )
  if (note) toasts.remove(note.id)
  note = null
  // Each message is a new one, which stays for as long as one needs to read it.
  const tell = (title: string, description?: string) =>
    toasts.add({ title, description, icon: 'i-lucide-undo-2' }).id
  if (kept.length) {
    const title = `${quote(kept.map(store.getPaneTitle))} ${kept.length > 1 ? 'stay' : 'stays'} open`
    note = { id: tell(title, 'Something runs there, or was run since it was opened.') }
    return
  }
  const gone = findLost(before, after)
  if (!gone.length) return
  const offered = step === 'undo' ? 'redo' : 'undo'
  const key = formatShortcutLabel(useShortcutBindings().value[offered])
  const title = `Closed ${quote(gone.map(({ name }) => name))}`
  note = { offered, id: tell(title, key ? `${key} brings it back.` : undefined) }
}
