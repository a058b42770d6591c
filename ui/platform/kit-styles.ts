// Replaces the UI library's function that computes class names (vite.config.ts resolves the module to this file).
import { tv as build } from '@nuxt/ui/utils/tv'

/** Computes the class names of a component for given options. */
type Styles = (options?: object) => unknown
const putTogether = build as unknown as (config: object) => Styles

// The first call initializes the library, so it is made while other files are still loading.
putTogether({ base: 'p-0 p-1' })()

/** Above the number of styles in use; only class names generated at run time could reach it. */
const MOST = 1000

/** Cache key of a value; null if it contains functions, which JSON omits. */
function textOf(value: unknown): string | null {
  let isWhole = true
  const text = JSON.stringify(value, (_, part: unknown) => {
    if (typeof part === 'function') isWhole = false
    return part
  })
  return isWhole ? (text ?? '') : null
}
function remembered<T>(known: Map<string, T>, key: string | null, make: () => T): T {
  if (key === null) return make()
  if (known.has(key)) return known.get(key)!
  if (known.size >= MOST) known.clear()
  const made = make()
  known.set(key, made)
  return made
}

const byTheme = new WeakMap<object, Map<string, Styles>>()

/** Each component instance would compute its styles again, so equal configurations share them. */
export const tv = ((config: { extend?: object }) => {
  const { extend, ...own } = config
  const make = () => {
    const styles = putTogether(config)
    const known = new Map<string, unknown>()
    return new Proxy(styles, {
      apply: (target, self, options: unknown[]) =>
        remembered(known, textOf(options), () => Reflect.apply(target, self, options)),
    })
  }
  if (!extend) return make()
  const known = byTheme.get(extend) ?? new Map<string, Styles>()
  byTheme.set(extend, known)
  return remembered(known, textOf(own), make)
}) as unknown as typeof build
