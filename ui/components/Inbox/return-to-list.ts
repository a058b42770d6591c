import { inject, type InjectionKey, provide } from 'vue'

const KEY: InjectionKey<() => void> = Symbol('the way back to the inbox list')

/** Provides a function that focuses the list. Menus call it when they close, because their row may be gone. */
export function provideReturnToInboxList(enter: () => void): void {
  provide(KEY, enter)
}
export function useReturnToInboxList(): (() => void) | null {
  return inject(KEY, null)
}
