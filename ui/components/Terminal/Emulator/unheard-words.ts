import { copyText } from '@/platform/clipboard.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'

const BACKSPACE = '\x7f'
const ENTER = '\r'
/** Matches typed text and Enter, but not arrow keys or the widget's replies to a program's queries. */
const WRITTEN = /^(?:\r|\P{Cc})/u

export interface UnheardWordsOptions {
  paneId: string
  title: () => string
  /** Returns the shortcut that starts the script again, for the notice. */
  runKeys: () => string
}

/** Returns a function that notes text typed into a script that has ended. A notice offers this text for copying. */
export function createUnheardWords(options: UnheardWordsOptions): (keys: string) => void {
  const id = `unheard:${options.paneId}`
  let lost = ''
  let isTold = false

  return keys => {
    const toasts = useToastQueue()
    // If the person has closed the notice, begin with an empty text.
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
        // The text exists only in this notice, so the notice stays until the person closes it.
        duration: 0,
        actions: [
          { label: 'Copy', color: 'neutral', variant: 'outline', onClick: () => void copyText(text) },
        ],
      }),
    })
  }
}
