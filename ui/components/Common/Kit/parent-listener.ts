import { getCurrentInstance } from 'vue'

/**
 * Updates a model of the parent, even if this component was removed. Vue's `emit` does nothing then, but the parent may be
 * waiting for the end of an action.
 */
export function useParentListener<T>(model: string): (value: T) => void {
  const instance = getCurrentInstance()!
  return value => {
    const listeners = [instance.vnode.props?.[`onUpdate:${model}`] ?? []].flat() as ((value: T) => unknown)[]
    for (const listener of listeners) listener(value)
  }
}
