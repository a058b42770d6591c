import { inject, type InjectionKey, onScopeDispose, provide } from 'vue'

type Apply = () => Promise<boolean>
const KEY: InjectionKey<Set<Apply>> = Symbol('typed-secrets')

/** Returns a function that applies all typed secrets in child components; it resolves to false if one is rejected. */
export function provideTypedSecrets(): Apply {
  const fields = new Set<Apply>()
  provide(KEY, fields)
  return async () => {
    for (const apply of fields) if (!(await apply())) return false
    return true
  }
}
export function registerTypedSecret(apply: Apply): void {
  const fields = inject(KEY)!
  fields.add(apply)
  onScopeDispose(() => fields.delete(apply))
}
