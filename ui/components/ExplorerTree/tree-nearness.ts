import {
  computed,
  type ComputedRef,
  inject,
  type InjectionKey,
  onScopeDispose,
  provide,
  ref,
  type Ref,
  shallowRef,
} from 'vue'
import { useHoverVisibility } from '@/components/Common/Tooltips/useHoverVisibility.ts'
import type { ExplorerFlatRow } from '@/model/explorer/flat-rows.ts'
import { useLayoutMode } from '@/store/app/layout-mode.ts'

type IsNear = (rowId: string) => boolean
const IN_USE: InjectionKey<Readonly<Ref<boolean>>> = Symbol('whether the person is at the tree')
const NEAR: InjectionKey<IsNear> = Symbol('the rows that the person is at')

/** How long a row keeps its buttons after it has lost the focus, which may only have moved to the row's menu. */
const LEAVE_MS = 180

/** Tracks which rows have the pointer or the focus. These rows and their parents show their buttons. */
export function useExplorerHoverPath(rows: () => readonly ExplorerFlatRow[]): {
  handlers: {
    pointerover: (event: Event) => void
    pointerenter: () => void
    pointerleave: () => void
    focusin: (event: Event) => void
    focusout: (event: FocusEvent) => void
  }
} {
  const tree = useHoverVisibility()
  provide(IN_USE, tree.visible)
  /**
   * Row under the pointer. The focused row may be another one. Both show their buttons, so that none appears or disappears under
   * the pointer.
   */
  const pointedId = shallowRef<string | null>(null)
  const focusedId = shallowRef<string | null>(null)
  let timer: ReturnType<typeof setTimeout> | undefined
  onScopeDispose(() => clearTimeout(timer))
  const path = computed(() => {
    const parents = new Map(rows().map(({ id, parentId }) => [id, parentId]))
    const ids = new Set<string>()
    for (const at of [pointedId.value, focusedId.value])
      for (let id = at; id !== null && !ids.has(id); id = parents.get(id) ?? null) ids.add(id)
    return ids
  })
  // On touch screens nothing is under a pointer, so all rows show their buttons.
  const { hasTouchInput } = useLayoutMode()
  provide(NEAR, rowId => hasTouchInput.value || path.value.has(rowId))

  const findRowId = ({ target }: Event): string | null =>
    (target instanceof Element &&
      target.closest<HTMLElement>('[data-explorer-item-id]')?.dataset.explorerItemId) ||
    null
  return {
    handlers: {
      pointerover: event => void (pointedId.value = findRowId(event)),
      pointerenter: tree.handlePointerEnter,
      focusin(event) {
        tree.handleFocusIn()
        clearTimeout(timer)
        focusedId.value = findRowId(event)
      },
      pointerleave() {
        tree.handlePointerLeave()
        pointedId.value = null
      },
      focusout(event) {
        tree.handleFocusOut(event)
        clearTimeout(timer)
        timer = setTimeout(() => (focusedId.value = null), LEAVE_MS)
      },
    },
  }
}
/** Whether the row or one inside it has the pointer or focus. */
export function useRowNearness(rowId: () => string): ComputedRef<boolean> {
  const isNear = inject(NEAR, () => false)
  return computed(() => isNear(rowId()))
}
/** Whether any row of the tree has the pointer or focus. */
export function useTreeInUse(): Readonly<Ref<boolean>> {
  return inject(IN_USE, () => ref(false), true)
}
