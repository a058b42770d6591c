import { copyText } from '@/platform/clipboard.ts'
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
}

/** Nobody reads what is typed where a script has ended. The notice that says so offers it for copying. */
export function createUnheardWords(options: UnheardWordsOptions): (keys: string) => void {
  const id = `unheard:${options.paneId}`
  let lost = ''
  let isTold = false

  return keys => {
    const toasts = useToastQueue()
    // Who has put the notice away is done with what it offered.
    if (isTold && !toasts.toasts.value.some(toast => toast.id === id && toast.open)) lost = ''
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
  }
}
