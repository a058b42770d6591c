import { until } from '@vueuse/core'
import type { Ref } from 'vue'
import { withoutSent } from '@/model/app/texts/unsent-text.ts'

/** Lets the person submit another text while the previous one is still being saved. It is sent as soon as that is done. */
export function useNextInTurn(
  text: Readonly<Ref<string>>,
  isBusy: Readonly<Ref<boolean>>,
): {
  noteSent: (text: string) => void
  inTurn: (send: () => unknown) => Promise<void>
} {
  let sent = ''
  return {
    noteSent: now => void (sent = now),
    async inTurn(send) {
      const next = isBusy.value ? withoutSent(text.value, sent) : text.value
      // A double press submits the same text twice. Send it only once.
      if (!next.trim()) return
      await until(isBusy).toBe(false, { flush: 'post' })
      if (text.value === next) await send()
    },
  }
}
