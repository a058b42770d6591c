import { onScopeDispose, readonly, type Ref, ref, watch } from 'vue'
import { glanceRecedeTransform } from '@/model/workspace/panes/glance-transforms.ts'

/** Returns how far the workspace and covered cards are scaled down. It changes two frames late, when the transition can start. */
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
