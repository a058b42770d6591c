import type { GitWorktreeChange } from '@shared/contract/git.ts'
import { useEventListener } from '@vueuse/core'
import { type Ref, shallowRef, watch } from 'vue'
import { useHandAmongRows } from '@/components/Common/useHandAmongRows.ts'
import { isConflictedChange } from '@/model/git/change-sections.ts'
import { useAwaited } from '../History/useStillCommits.ts'

/** A pointer that slipped out of a list is back by then. */
const LEFT_MS = 1000

interface Changes {
  staged: readonly GitWorktreeChange[]
  unstaged: readonly GitWorktreeChange[]
}
const filesOf = ({ staged, unstaged }: Changes) => [...staged, ...unstaged]

/** It may also have been there before the list was. */
function usePointerOver(list: Readonly<Ref<HTMLElement | null>>): Readonly<Ref<boolean>> {
  const isOver = shallowRef(false)
  let leaving: ReturnType<typeof setTimeout> | undefined
  const note = ({ type }: Event) => {
    clearTimeout(leaving)
    if (type === 'pointerleave') leaving = setTimeout(() => (isOver.value = false), LEFT_MS)
    else isOver.value = true
  }
  useEventListener(list, ['pointerenter', 'pointermove', 'pointerleave'], note, { passive: true })
  return isOver
}

/**
 * Agents write, stage and commit files all day, and each would move the rows under a pointer that lies on a button. What they
 * write joins below the others while it is there; what they take from the list stays until the hand rests or has left.
 */
export function useStillChanges(of: {
  list: Readonly<Ref<HTMLElement | null>>
  changes: () => Changes
  cwd: () => string | undefined
}): {
  shown: Readonly<Ref<Changes>>
  /** The paths of those that joined below. */
  late: Readonly<Ref<ReadonlySet<string>>>
  handlers: ReturnType<typeof useHandAmongRows>['handlers']
} {
  const { handlers, isSteady } = useHandAmongRows()
  const isOver = usePointerOver(of.list)
  const isAwaited = useAwaited(() => of.cwd() ?? '', of.cwd)
  const shown = shallowRef(of.changes())
  const late = shallowRef<ReadonlySet<string>>(new Set())

  function hold(now: Changes): Changes {
    const known = new Set(filesOf(shown.value).map(({ path }) => path))
    const keep = (section: keyof Changes) => {
      const latest = new Map(now[section].map(change => [change.path, change]))
      return [
        ...shown.value[section].map(change => latest.get(change.path) ?? change),
        ...now[section].filter(({ path }) => !known.has(path)),
      ]
    }
    return { staged: keep('staged'), unstaged: keep('unstaged') }
  }
  watch(
    [of.changes, isOver, isSteady] as const,
    ([now, isHere, isHeld]) => {
      const files = filesOf(now)
      const before = new Set(filesOf(shown.value).map(({ path }) => path))
      const came = before.size ? files.map(({ path }) => path).filter(path => !before.has(path)) : []
      if (!isHere) late.value = new Set()
      else if (came.length) late.value = new Set([...late.value, ...came])
      // A conflict changes what all of them are for.
      const mayWait = isHeld && files.length > 0 && !files.some(isConflictedChange)
      shown.value = mayWait && !isAwaited() ? hold(now) : now
    },
    { flush: 'sync' },
  )
  return { shown, late, handlers }
}
