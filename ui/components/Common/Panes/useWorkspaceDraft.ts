import { computed, onScopeDispose, shallowRef, type WritableComputedRef } from 'vue'
import { usePaneScope } from './pane-scope.ts'
import { onAppStateReset } from '@/store/app/state-reset.ts'
import { followSent } from '@/store/app/sent-text.ts'
import { state } from '@/store/app/state.ts'
import { useSharedDrafts } from '@/store/workspace/drafts/shared-drafts.ts'
import type { DraftPath, WorkspaceDraftEntry } from '@/store/workspace/drafts/workspace-drafts.ts'

/**
 * A draft, with functions for slow work. Each `capture` function notes the current draft and returns a function to call later.
 * Most of these act only if the draft is unchanged by then, and return false otherwise.
 */
export interface WorkspaceDraftHandle<T> {
  value: WritableComputedRef<T>
  isRestored: () => boolean
  clear: () => void
  captureUnchanged: () => () => boolean
  /** Clears the draft after it was sent. Text written meanwhile stays. */
  captureClear: () => () => boolean
  /** Reads the noted draft, even if the component shows another one by then. */
  captureRead: () => () => T
  captureSet: () => (value: T) => boolean
  /** Changes the noted draft in any case, to restore a text. */
  captureRestore: () => (change: (value: T) => T) => void
  /** Changes the noted draft, unless it was cleared meanwhile. For slow work such as an upload. */
  captureUpdate: () => (change: (value: T) => T) => boolean
}

/**
 * Keeps what a person is writing in a pane, so that it isn't lost with the component. With `isOfSubject`, all panes that show the
 * same thing share the draft. Without a path, or outside of panes, it exists only as long as the component.
 */
export function useWorkspaceDraft<T>(
  path: () => DraftPath | null,
  initial: () => T,
  { isOfSubject = false } = {},
): WorkspaceDraftHandle<T> {
  const drafts = useSharedDrafts()
  const scope = usePaneScope()
  type Written = Pick<WorkspaceDraftEntry, 'value' | 'lifetime'>
  const local = shallowRef<Written>()
  let isAlive = true
  onScopeDispose(() => (isAlive = false))
  onAppStateReset(state, () => (local.value = undefined))

  /** Returns where the draft is stored now. Functions returned by `capture…` keep using the same place. */
  function locate() {
    const [paneId, parts] = [isOfSubject ? '' : scope?.paneId, path()]
    if (paneId === undefined || !parts)
      return {
        read: () => local.value,
        write: (draft?: Written) => void (local.value = draft),
      }
    return {
      read: (): Written | undefined => drafts.get(paneId, parts),
      write: (draft?: Written) =>
        draft ? drafts.set({ ...draft, paneId, path: parts }) : drafts.delete(paneId, parts),
    }
  }
  function read(place: ReturnType<typeof locate>): T {
    const draft = place.read()
    return draft ? (draft.value as T) : initial()
  }
  function store(place: ReturnType<typeof locate>, value: T): void {
    place.write({ value, lifetime: place.read()?.lifetime ?? {} })
  }
  function captureUnchanged<Values extends unknown[]>(
    act: (place: ReturnType<typeof locate>, ...values: Values) => void,
  ): (...values: Values) => boolean {
    const place = locate()
    const noted = place.read()
    return (...values) => {
      if (place.read() !== noted) return false
      act(place, ...values)
      return true
    }
  }

  return {
    value: computed({
      get: () => read(locate()),
      set: value => isAlive && store(locate(), value),
    }),
    isRestored: () => locate().read() !== undefined,
    clear: () => locate().write(),
    captureUnchanged: () => captureUnchanged(() => {}),
    captureClear: () => captureUnchanged(place => place.write()),
    captureRead() {
      const place = locate()
      return () => read(place)
    },
    captureSet() {
      const set = captureUnchanged((place, value: T) => store(place, value))
      return value => isAlive && set(value)
    },
    captureRestore() {
      const place = locate()
      return change => store(place, change(read(place)))
    },
    captureUpdate() {
      const place = locate()
      const lifetime = place.read()?.lifetime
      return change => {
        const draft = place.read()
        if (!draft || draft.lifetime !== lifetime) return false
        const next = change(draft.value as T)
        if (Object.is(next, draft.value)) return false
        store(place, next)
        return true
      }
    },
  }
}

/** Clears a text after it was sent, but keeps what was written meanwhile. */
export function captureSent(draft: WorkspaceDraftHandle<string>): (isTaken: boolean) => void {
  const [clear, update] = [draft.captureClear(), draft.captureUpdate()]
  const settle = followSent(draft.captureRead())
  return isTaken => {
    const next = settle(isTaken)
    if (isTaken && !clear()) update(() => next)
  }
}
