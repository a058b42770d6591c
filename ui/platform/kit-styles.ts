// Stands in for what the kit works out its classes with (vite.config.ts resolves the name to this file).
import { tv as build } from '@nuxt/ui/utils/tv'

/** What it makes of a component's look: a function that gives the classes. */
type Styles = (options?: object) => unknown
const putTogether = build as unknown as (config: object) => Styles

// What it works with is made for the first classes: so now, while the page's other files are still on their way.
putTogether({ base: 'p-0 p-1' })()

/** More than the kit has kinds of looks; only classes made up at run time could fill it. */
const MOST = 1000

/** Null where a value can't be told from others by its text. */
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

/** Each component of the kit would put its whole look together anew; those that look the same share it. */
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
