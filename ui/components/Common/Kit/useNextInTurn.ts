import { until } from '@vueuse/core'
import type { Ref } from 'vue'
import { withoutSent } from '@/model/app/texts/unsent-text.ts'

/**
 * The next text may be written, and its key pressed, while the one before it is on its way: it follows. What `send` is told is
 * the moment of the press.
 */
export function useNextInTurn(
  text: Readonly<Ref<string>>,
  isBusy: Readonly<Ref<boolean>>,
): {
  noteSent: (text: string) => void
  inTurn: (send: (pressedAt: number) => unknown) => Promise<void>
} {
  let sent = ''
  return {
    noteSent: now => void (sent = now),
    async inTurn(send) {
      const pressedAt = performance.now()
      const next = isBusy.value ? withoutSent(text.value, sent) : text.value
      // The same key twice is sent once.
      if (!next.trim()) return
      await until(isBusy).toBe(false, { flush: 'post' })
      if (text.value === next) await send(pressedAt)
    },
  }
}
