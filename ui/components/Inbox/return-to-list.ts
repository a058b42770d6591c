import { inject, type InjectionKey, provide } from 'vue'

const KEY: InjectionKey<() => void> = Symbol('the way back to the inbox list')

/** Lets menus of rows focus the list after they close, since the row may be gone. */
export function provideReturnToInboxList(enter: () => void): void {
  provide(KEY, enter)
}
export function useReturnToInboxList(): (() => void) | null {
  return inject(KEY, null)
}
