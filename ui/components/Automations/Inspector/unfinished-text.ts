import { inject, type InjectionKey, provide, type Ref, ref } from 'vue'

const KEY: InjectionKey<Readonly<Ref<boolean>>> = Symbol('automation-unfinished-text')

/** Tells the fields of an automation whether the text that is being written in one of them is still unsaved. */
export function provideUnfinishedText(isUnfinished: Readonly<Ref<boolean>>): void {
  provide(KEY, isUnfinished)
}
export const useUnfinishedText = (): Readonly<Ref<boolean>> => inject(KEY, () => ref(false), true)
