/*
 * Keeps the shell away while the setup is active and mounts it once the fade of the setup has
 * started. The watcher and leave share the fading promise, so leave has to run within the update
 * that nextTick waits for.
 */
import { nextTick, type Ref, ref, watch } from 'vue'

const FADE_MS = 520

/** Mounts the shell behind the setup while the setup fades out. */
export function useShellReadyTransition(setupActive: Readonly<Ref<boolean>>): {
  shellReady: Ref<boolean>
  leave: (element: Element, done: () => void) => void
} {
  const shellReady = ref(!setupActive.value)
  let fading: Promise<unknown> | null = null
  watch(setupActive, async active => {
    if (active) {
      shellReady.value = false
      return
    }
    await nextTick()
    // The promise rejects if the animation is cancelled; the shell has to come up all the same.
    await fading?.catch(() => {})
    fading = null
    // Asked again, since the setup may have become active during the waits.
    shellReady.value = !setupActive.value
  })
  return {
    shellReady,
    leave(element, done) {
      if (!(element instanceof HTMLElement) || matchMedia('(prefers-reduced-motion: reduce)').matches)
        return done()
      Object.assign(element.style, { position: 'fixed', inset: '0', zIndex: '50', pointerEvents: 'none' })
      const timing = { duration: FADE_MS, fill: 'forwards' } as const
      const fade = element.animate({ opacity: [1, 0] }, { ...timing, easing: 'cubic-bezier(0.4, 0, 0.2, 1)' })
      element.animate({ scale: [1, 1.04] }, { ...timing, easing: 'cubic-bezier(0, 1, 0, 1)' })
      fading = fade.ready
      fade.onfinish = fade.oncancel = done
    },
  }
}
