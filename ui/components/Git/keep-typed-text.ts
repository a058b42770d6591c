import { nextTick, type Ref, watch } from 'vue'
import { keepReplacedText } from '@/components/Common/Keyboard/useFieldHistory.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'

function selectIn(field: Element | null, text: string): void {
  const isField = field instanceof HTMLTextAreaElement || field instanceof HTMLInputElement
  if (isField && field.value === text) field.select()
}

/** Puts a generated message into a field. Text that was typed during the generation stays, and a toast offers the message. */
export function keepTypedText(
  draft: Ref<string>,
  /** Whether the person wrote the text. A proposed text is replaced without a toast. */
  isOwn: (text: string) => boolean = () => true,
  /** Whether the commit or worktree of the field still exists. Otherwise, the toast is removed. */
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
    // Offer to undo the replacement. The undo key of the field does the same.
    if (before.trim() && isOwn(before)) offer('Your text was replaced', before, 'Undo', () => write(before))
  }
  return () => {
    const [before, asker] = [draft.value, document.activeElement]
    return message => {
      if (draft.value === before) {
        put(message)
        // If the person has focused the field meanwhile, select the message, so that typing replaces it.
        if (document.activeElement !== asker) void nextTick(() => selectIn(document.activeElement, message))
        return
      }
      offer('Your own text stays', `The agent's: ${message}`, 'Use it', () => put(message))
    }
  }
}
