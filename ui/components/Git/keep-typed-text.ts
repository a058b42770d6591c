import { nextTick, type Ref, watch } from 'vue'
import { keepReplacedText } from '@/components/Common/Keyboard/useFieldHistory.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'

function selectIn(field: Element | null, text: string): void {
  const isField = field instanceof HTMLTextAreaElement || field instanceof HTMLInputElement
  if (isField && field.value === text) field.select()
}

/** For a message that an agent writes: who writes one of their own meanwhile keeps that, and may still take the other. */
export function keepTypedText(
  draft: Ref<string>,
  /** Nobody misses what was only proposed. */
  isOwn: (text: string) => boolean = () => true,
  /** What is offered goes with the text that it is for. */
  isThere: () => boolean = () => true,
): () => (message: string) => void {
  const toasts = useToastQueue()
  let offered: string | number | undefined
  watch(isThere, now => now || offered === undefined || toasts.remove(offered), { flush: 'sync' })
  const offer = (title: string, description: string, label: string, onClick: () => void) =>
    (offered = toasts.add({
      title,
      description: description.trim().split('\n')[0],
      icon: 'i-lucide-sparkles',
      actions: [{ label, color: 'neutral', variant: 'outline', onClick }],
    }).id)
  function write(text: string): void {
    const before = draft.value
    draft.value = text
    keepReplacedText(before, text)
  }
  function put(message: string): void {
    const before = draft.value
    write(message)
    // In the field its own key takes it back: this is no step of the layout.
    if (before.trim() && isOwn(before)) offer('Your text was replaced', before, 'Undo', () => write(before))
  }
  return () => {
    const [before, asker] = [draft.value, document.activeElement]
    return message => {
      if (draft.value === before) {
        put(message)
        // Who has gone into the field since means to write there: the first letter takes the place of the message.
        if (document.activeElement !== asker) void nextTick(() => selectIn(document.activeElement, message))
        return
      }
      offer('Your own text stays', `The agent's: ${message}`, 'Use it', () => put(message))
    }
  }
}
