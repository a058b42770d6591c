/*
 * Drives `useNextInTurn` by hand, with plain refs for the field and the saving state.
 */
import { nextTick, ref } from 'vue'
import { expect, test } from 'vitest'
import { useNextInTurn } from './useNextInTurn.ts'

test('a text submitted during saving is sent afterwards, and a double press only once', async () => {
  const [message, isBusy] = [ref('Notes'), ref(false)]
  const { inTurn, noteSent } = useNextInTurn(message, isBusy)
  const made: string[] = []
  const press = () => inTurn(() => made.push(message.value))
  await press()
  isBusy.value = true
  noteSent('Notes')
  void press()
  // The person types on before the field is cleared.
  message.value = 'NotesRest of it'
  // Waits with 'Rest of it', the part not sent yet. It goes out because the field holds exactly
  // that once saving ends.
  void press()
  message.value = 'Rest of it'
  isBusy.value = false
  await nextTick()
  await nextTick()
  expect(made).toEqual(['Notes', 'Rest of it'])
})
