import { inject, type InjectionKey, provide } from 'vue'

const KEY: InjectionKey<() => void> = Symbol('the way back to the inbox list')

/** For menus of rows: what was done there may have taken the row away. */
export function provideReturnToInboxList(enter: () => void): void {
  provide(KEY, enter)
}
/** Null outside of the list. */
export function useReturnToInboxList(): (() => void) | null {
  return inject(KEY, null)
}
