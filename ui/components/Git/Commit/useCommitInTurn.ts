import { until } from '@vueuse/core'
import { onScopeDispose, type Ref, ref } from 'vue'

/**
 * A commit that is asked for while files are still being staged is made as soon as that is over. The message is the one that
 * stood there at the press: what is typed from then on is the next.
 */
export function useCommitInTurn(of: {
  /** Names the checkout; for another one nobody asked. */
  place: () => string
  message: Readonly<Ref<string>>
  /** Takes the message out of the field, until it is known whether it was used. */
  send: () => (isDone: boolean) => void
  /** An agent still writes the message. */
  isWritten: () => boolean
  /** Something else changes the checkout. */
  isChanging: () => boolean
  catchUp: () => Promise<void>
  /** Whether there is something to commit, and nothing in its way. */
  canCommit: () => boolean
  commit: (text: string, pressedAt: number) => Promise<boolean>
}): { commitWhenFree: (pressedAt?: number) => Promise<boolean> } {
  const isGone = ref(false)
  onScopeDispose(() => (isGone.value = true))
  const whenOver = (isUnderWay: () => boolean) =>
    until(() => isGone.value || !isUnderWay()).toBe(true, { flush: 'post' })

  return {
    async commitWhenFree(pressedAt = performance.now()) {
      const text = of.message.value
      if (of.isWritten()) await whenOver(of.isWritten)
      // A command in a terminal may have made the changes just before.
      if (!of.isChanging() && !of.canCommit()) await of.catchUp()
      const mayCommit = of.isChanging() || of.canCommit()
      if (isGone.value || !mayCommit || !text.trim() || of.message.value !== text) return false
      const place = of.place()
      const settle = of.send()
      let isDone = false
      try {
        await whenOver(of.isChanging)
        await of.catchUp()
        if (!isGone.value && of.place() === place && of.canCommit()) isDone = await of.commit(text, pressedAt)
      } finally {
        settle(isDone)
      }
      return isDone
    },
  }
}
