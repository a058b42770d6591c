import { inject, type InjectionKey, onScopeDispose, provide } from 'vue'

type Apply = () => Promise<boolean>
const KEY: InjectionKey<Set<Apply>> = Symbol('typed-secrets')

/** Applies the secrets that were typed below this component and not applied yet; false when one is refused. */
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
