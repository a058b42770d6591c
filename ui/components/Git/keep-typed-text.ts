import { nextTick, type Ref, watch } from 'vue'
import { keepReplacedText } from '@/components/Common/Keyboard/useFieldHistory.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'

function selectIn(field: Element | null, text: string): void {
  const isField = field instanceof HTMLTextAreaElement || field instanceof HTMLInputElement
  if (isField && field.value === text) field.select()
}

/** For a generated message: text that was typed meanwhile stays, and a toast offers the generated one. */
export function keepTypedText(
  draft: Ref<string>,
  /** False for a proposed text, which can be replaced without a toast. */
  isOwn: (text: string) => boolean = () => true,
  /** Whether the field's subject still exists. Otherwise the toast is removed. */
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
    // Not a step of the layout's undo: in the field, the usual undo key restores the text.
    if (before.trim() && isOwn(before)) offer('Your text was replaced', before, 'Undo', () => write(before))
  }
  return () => {
    const [before, asker] = [draft.value, document.activeElement]
    return message => {
      if (draft.value === before) {
        put(message)
        // If the field was focused meanwhile, the message is selected, so that typing replaces it.
        if (document.activeElement !== asker) void nextTick(() => selectIn(document.activeElement, message))
        return
      }
      offer('Your own text stays', `The agent's: ${message}`, 'Use it', () => put(message))
    }
  }
}
