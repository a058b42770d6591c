import { nextTick, ref } from 'vue'
import { expect, test } from 'vitest'
import { useNextInTurn } from './useNextInTurn.ts'

test('what is sent while the text before it is on its way follows it, and the same key twice is one', async () => {
  const [message, isBusy] = [ref('Notes'), ref(false)]
  const { inTurn, noteSent } = useNextInTurn(message, isBusy)
  const made: string[] = []
  const press = () => inTurn(() => made.push(message.value))
  await press()
  isBusy.value = true
  noteSent('Notes')
  void press()
  // Written on before the field is empty.
  message.value = 'NotesRest of it'
  void press()
  message.value = 'Rest of it'
  isBusy.value = false
  await nextTick()
  await nextTick()
  expect(made).toEqual(['Notes', 'Rest of it'])
})
