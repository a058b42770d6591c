import { askedAt } from '@/platform/hand.ts'

/** Nobody asks for what changed before that. */
const KEPT_MS = 1200

interface Drawn {
  at: number
  /** When it stood on the screen, which takes its time on a busy computer. */
  seenAt: number
  records: MutationRecord[]
}

/** What has come, gone and changed its words in the window of late. It is only kept: nobody searches it until somebody presses. */
export function watchRecentChanges(onChange: () => void): {
  since: (ms: number, isLeftOut?: (at: number) => boolean) => MutationRecord[]
  end: () => void
} {
  let drawn: Drawn[] = []
  let timer: ReturnType<typeof setTimeout> | undefined
  function forget(): void {
    drawn = drawn.filter(({ at }) => performance.now() - at < KEPT_MS)
    timer = drawn.length ? setTimeout(forget, KEPT_MS) : undefined
  }
  function markSeen(): void {
    const now = performance.now()
    for (const one of drawn) one.seenAt = Math.min(one.seenAt, now)
  }
  function note(records: MutationRecord[]): void {
    if (!records.length) return
    if (drawn.at(-1)?.seenAt !== Infinity) requestAnimationFrame(() => setTimeout(markSeen))
    drawn.push({ at: performance.now(), seenAt: Infinity, records })
    timer ??= setTimeout(forget, KEPT_MS)
    onChange()
  }
  const observer = new MutationObserver(note)
  observer.observe(document.body, {
    attributeFilter: ['aria-label', 'data-subject'],
    attributeOldValue: true,
    characterDataOldValue: true,
    childList: true,
    subtree: true,
  })
  return {
    since(ms, isLeftOut = () => false) {
      note(observer.takeRecords())
      const pressedAt = askedAt()
      return drawn
        .filter(({ at, seenAt }) => pressedAt - seenAt < ms && !isLeftOut(at))
        .flatMap(({ records }) => records)
    },
    end() {
      clearTimeout(timer)
      observer.disconnect()
    },
  }
}
