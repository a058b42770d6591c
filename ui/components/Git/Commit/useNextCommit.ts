import { until } from '@vueuse/core'
import type { Ref } from 'vue'
import { withoutSent } from '@/model/app/texts/unsent-text.ts'

/**
 * The next message may be written, and its key pressed, while the commit before it is on its way: it follows. What `commit` is told
 * is the moment of the press.
 */
export function useNextCommit(
  message: Readonly<Ref<string>>,
  isCommitting: Readonly<Ref<boolean>>,
): {
  noteSent: (text: string) => void
  inTurn: (commit: (pressedAt: number) => unknown) => Promise<void>
} {
  let sent = ''
  return {
    noteSent: text => void (sent = text),
    async inTurn(commit) {
      const pressedAt = performance.now()
      const next = isCommitting.value ? withoutSent(message.value, sent) : message.value
      // The same key twice is one commit.
      if (!next.trim()) return
      await until(isCommitting).toBe(false, { flush: 'post' })
      if (message.value === next) await commit(pressedAt)
    },
  }
}
