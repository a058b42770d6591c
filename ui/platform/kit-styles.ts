// Replaces the UI library's function that computes class names (vite.config.ts resolves the module to this file).
import { tv as build } from '@nuxt/ui/utils/tv'

/** Returns the class names of a component that has these options. */
type Styles = (options?: object) => unknown
const putTogether = build as unknown as (config: object) => Styles

// The first call takes longer, because it sets up the library. It is made here, while other files are still loading.
putTogether({ base: 'p-0 p-1' })()

/** How many styles are cached at most. Fewer are in use, unless class names are generated at run time. */
const MOST = 1000

/** Returns the value as a text under which its styles are cached. Null if it contains functions, which JSON leaves out. */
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

/**
 * Creates the function for a component's styles. Without this cache, each instance of a component would compute its styles again.
 */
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
