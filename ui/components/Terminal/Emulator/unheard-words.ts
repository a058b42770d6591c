import { copyText } from '@/platform/clipboard.ts'
import { PAUSE_MS } from '@/components/Common/Keyboard/haste.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'

const BACKSPACE = '\x7f'
const ENTER = '\r'
/** Not arrows and the like, nor what the widget answers by itself. */
const WRITTEN = /^(?:\r|\P{Cc})/u

export interface UnheardWordsOptions {
  paneId: string
  title: () => string
  /** The keys that start the script again. */
  runKeys: () => string
  readScreen: () => string
}
export interface UnheardWords {
  noteHeard: (keys: string) => void
  noteLost: (keys: string) => void
}

/** Nobody reads what is typed where a script has ended. The notice that says so offers it for copying. */
export function createUnheardWords(options: UnheardWordsOptions): UnheardWords {
  const id = `unheard:${options.paneId}`
  /** The beginning of a sentence in the middle of which the script has ended. */
  let heard = ''
  let heardAt = -Infinity
  let lost = ''
  let isTold = false

  function takeHeard(): string {
    const text = performance.now() - heardAt < PAUSE_MS ? heard : ''
    heard = ''
    // What the script did not show, such as a password, isn't shown here either. Its output may have come in between.
    return text && options.readScreen().includes(text.slice(0, Math.ceil(text.length / 2))) ? text : ''
  }
  return {
    noteHeard(keys) {
      const now = performance.now()
      if (now - heardAt >= PAUSE_MS) heard = ''
      heardAt = now
      if (keys === BACKSPACE) heard = heard.slice(0, -1)
      // With any other key the script was told something.
      else heard = /^\P{Cc}+$/u.test(keys) ? heard + keys : ''
    },
    noteLost(keys) {
      const toasts = useToastQueue()
      // Who has put the notice away is done with what it offered.
      if (isTold && !toasts.toasts.value.some(toast => toast.id === id && toast.open)) lost = ''
      lost += takeHeard()
      if (keys === BACKSPACE) lost = lost.slice(0, -1)
      else if (WRITTEN.test(keys)) lost += keys.replaceAll(ENTER, '\n')
      else return
      const text = lost.trim()
      if (!/\p{L}/u.test(text)) return
      isTold = true
      const isWord = text.length > 1
      const runKeys = options.runKeys()
      toasts.add({
        id,
        title: `“${options.title()}” isn't running and hears nothing`,
        description: isWord ? text : runKeys && `${runKeys} starts it.`,
        icon: 'i-lucide-keyboard-off',
        ...(isWord && {
          // Nobody else has them, and who writes on looks up late.
          duration: 0,
          actions: [
            { label: 'Copy', color: 'neutral', variant: 'outline', onClick: () => void copyText(text) },
          ],
        }),
      })
    },
  }
}
