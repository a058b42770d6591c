import { type Ref, ref } from 'vue'

export interface SharedClock {
  now: Readonly<Ref<number>>
  hold: () => () => void
}

/** A shared timer for all components that show relative times. It stops while there are none. */
export function createSharedClock(tickMs: number): SharedClock {
  const now = ref(Date.now())
  let holders = 0
  let timer: ReturnType<typeof setInterval> | undefined
  return {
    now,
    hold() {
      now.value = Date.now()
      if (!holders++) timer = setInterval(() => (now.value = Date.now()), tickMs)
      let isHeld = true
      return () => {
        if (isHeld && !--holders) clearInterval(timer)
        isHeld = false
      }
    },
  }
}
