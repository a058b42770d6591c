import { onScopeDispose, readonly, type Ref, ref, watch } from 'vue'
import { glanceRecedeTransform } from '@/model/workspace/panes/glance-transforms.ts'

/**
 * How far the workspace and the cards behind the first one are scaled down. It changes two frames late, so that the transition
 * starts from the rendered position.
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
