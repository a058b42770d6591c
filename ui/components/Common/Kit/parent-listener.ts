import { getCurrentInstance } from 'vue'

/**
 * Tells the parent a new value of a model. A component that is gone emits nothing any more, yet what it began may end only
 * then, and its parent waits for that.
 */
export function useParentListener<T>(model: string): (value: T) => void {
  const instance = getCurrentInstance()!
  return value => {
    const listeners = [instance.vnode.props?.[`onUpdate:${model}`] ?? []].flat() as ((value: T) => unknown)[]
    for (const listener of listeners) listener(value)
  }
}
