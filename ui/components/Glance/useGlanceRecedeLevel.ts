import { onScopeDispose, readonly, type Ref, ref, watch } from 'vue'
import { glanceRecedeTransform } from '@/model/workspace/panes/glance-transforms.ts'

/**
 * How far the workspace and the cards below the first one step back. Two frames late, so that they start from the place in
 * which they were last drawn.
 */
export function useGlanceRecedeLevel(count: () => number): Readonly<Ref<number>> {
  const level = ref(count())
  let frame = 0
  watch(count, next => {
    cancelAnimationFrame(frame)
    frame = requestAnimationFrame(() => {
      frame = requestAnimationFrame(() => (level.value = next))
    })
  })
  const { classList, style } = document.body
  watch(
    level,
    now => {
      classList.toggle('velmora-glance-open', now > 0)
      if (now) style.setProperty('--glance-recede-transform', glanceRecedeTransform(now))
    },
    { immediate: true },
  )
  onScopeDispose(() => {
    cancelAnimationFrame(frame)
    classList.remove('velmora-glance-open')
    style.removeProperty('--glance-recede-transform')
  })
  return readonly(level)
}
