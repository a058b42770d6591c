import { watch } from 'vue'
import { settleSent } from '@/model/app/texts/unsent-text.ts'

/**
 * Follows a field while its text is being sent, and tells at the end what belongs in it. What was written on below is the next
 * text; who wrote another one in its place keeps all of that, also when it begins alike.
 */
export function followSent(read: () => string): (isTaken: boolean) => string {
  const sent = read()
  const field = globalThis.document?.activeElement?.closest('textarea')
  // What was marked there as a proposal would go with the first letter of the next text.
  if (field?.value === sent) field.setSelectionRange(sent.length, sent.length)
  let isReplaced = false
  const stop = watch(
    read,
    text => (isReplaced ||= !text.startsWith(sent)),
    // Only the first letters of another text tell it apart.
    { flush: 'sync' },
  )
  return isTaken => {
    stop()
    return isReplaced ? read() : settleSent(read(), sent, isTaken)
  }
}
