import { watch } from 'vue'
import { settleSent } from '@/model/app/texts/unsent-text.ts'

/**
 * Watches a field while its text is being sent. The returned function gives the field's next content: text that was appended
 * meanwhile, or all of it if it was replaced by another text, even one with the same beginning.
 */
export function followSent(read: () => string): (isTaken: boolean) => string {
  const sent = read()
  const field = globalThis.document?.activeElement?.closest('textarea')
  // A selected suggestion at the end of the text would be deleted by the next letter.
  if (field?.value === sent) field.setSelectionRange(sent.length, sent.length)
  let isReplaced = false
  const stop = watch(
    read,
    text => (isReplaced ||= !text.startsWith(sent)),
    // Synchronous, as only an intermediate value shows that the text was replaced.
    { flush: 'sync' },
  )
  return isTaken => {
    stop()
    return isReplaced ? read() : settleSent(read(), sent, isTaken)
  }
}
