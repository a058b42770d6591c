import { watch } from 'vue'
import { settleSent } from '@/model/app/texts/unsent-text.ts'

/**
 * Watches a field while its text is being sent. The returned function gives the field's next content: only what was appended
 * meanwhile, or everything if the user has replaced the text.
 */
export function followSent(read: () => string): (isTaken: boolean) => string {
  const sent = read()
  const field = globalThis.document?.activeElement?.closest('textarea')
  // If a suggestion at the end of the text is selected, the next letter would delete it.
  if (field?.value === sent) field.setSelectionRange(sent.length, sent.length)
  let isReplaced = false
  const stop = watch(
    read,
    text => (isReplaced ||= !text.startsWith(sent)),
    // Synchronous, because the text may be replaced by one with the same beginning. Only an intermediate value shows that.
    { flush: 'sync' },
  )
  return isTaken => {
    stop()
    return isReplaced ? read() : settleSent(read(), sent, isTaken)
  }
}
